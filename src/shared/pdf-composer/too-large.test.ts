import { degrees, PDFDocument, PDFName } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { arrangePages } from './arrange'

interface Page {
  width: number
  height: number
  /** what of it is seen */
  crop?: [number, number]
  turn?: number
  entries?: Record<string, string | number | number[]>
}

const LETTER = { width: 612, height: 792 }
const LEGAL = { width: 612, height: 1008 }
const A4 = { width: 595.28, height: 841.89 }
const JAPANESE_B5 = { width: 516, height: 728.6 }

/** The sheet on which a page is drawn smaller; "stays" where the document goes to the printer as it came. */
test.each<[string, page: Page, paper: string, expected: string]>([
  ['A4', A4, 'A4', 'stays'],
  ['A4 on its side', { ...A4, turn: 90 }, 'A4', 'stays'],
  ['US Letter', LETTER, 'A4', 'stays'],
  ['US Legal', LEGAL, 'A4', '595 x 842'],
  ['a slide', { width: 960, height: 540 }, 'A4', '842 x 595'],
  ['a slide that is marked as turned', { width: 540, height: 960, turn: 90 }, 'A4', '842 x 595'],
  ['A4', A4, 'A5', '420 x 595'],
  ['a scan with a point for each dot', { width: 2480, height: 3508 }, 'A4', '595 x 842'],
  ['a corner of a large page', { width: 2480, height: 3508, crop: [500, 700] }, 'A4', 'stays'],
  [
    'a plan in large units',
    { width: 400, height: 500, entries: { UserUnit: 2 } },
    'A4',
    '595 x 842',
  ],
  ['sides that are missing', { ...A4, entries: { CropBox: [0, 0, 9] } }, 'A4', 'stays'],
  ['an odd turn', { ...A4, entries: { Rotate: 'Left' } }, 'A4', 'stays'],
  ['the B5 of Windows and of Word', JAPANESE_B5, 'B5', 'stays'],
  ['A4', A4, 'B5', '499 x 709'],
  ['a photo', { width: 289.1, height: 430.9 }, '6寸', 'stays'],
  ['A4', A4, '6寸', '289 x 431'],
  ['a large page', { width: 2480, height: 3508 }, 'A2', 'stays'],
])(
  '%s %j on %s: %s',
  async (_, { width, height, crop, turn, entries = {} }, paperSize, expected) => {
    const pdf = await PDFDocument.create()
    const page = pdf.addPage([width, height])
    if (crop) page.setCropBox(10, 10, ...crop)
    if (turn) page.setRotation(degrees(turn))
    for (const [name, value] of Object.entries(entries))
      page.node.set(PDFName.of(name), pdf.context.obj(value as never))
    const arranged = await arrangePages(await pdf.save(), { paperSize, isForPrinter: true })
    const sheets = arranged && (await PDFDocument.load(await arranged.save())).getPages()
    const sizes = sheets?.map(
      (sheet) => `${Math.round(sheet.getWidth())} x ${Math.round(sheet.getHeight())}`,
    )
    expect(sizes?.join() ?? 'stays').toBe(expected)
  },
)
