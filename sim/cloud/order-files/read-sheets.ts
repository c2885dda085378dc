import {
  decodePDFRawStream,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFRawStream,
} from '@cantoo/pdf-lib'
import { type Shown, shownOn } from './content'
import { commentOf, liesOnItsSide } from './jpeg'
import { type PageLabel, readLabel } from './label'
import { type Matrix, place, toReader } from './matrix'
import { LABEL_AT } from './pdf'
import { labelInPixels } from './png'

/** A page or photo of a customer's file, where it came out. */
export interface PrintedPage extends PageLabel {
  /** its upper left corner on the sheet, in points from the sheet's lower left one */
  x: number
  y: number
  /** 1 for the size of the original; a photo has 300 pixels an inch */
  scale: number
  /** degrees clockwise that it is turned; 0 is upright */
  turned: number
}

export interface Sheet {
  width: number
  height: number
  pages: PrintedPage[]
}

/**
 * Reads a printed PDF as a person does who looks at the sheets: which page of which file lies where.
 * It knows the pages of `makeFile`; others are not there for it.
 */
export async function readSheets(pdf: Uint8Array): Promise<Sheet[]> {
  const document = await PDFDocument.load(pdf, { password: '' })
  return document.getPages().map((page) => {
    const box = page.getCropBox()
    const turn = (page.getRotation().angle + 360) % 360
    const [width, height] = turn % 180 ? [box.height, box.width] : [box.width, box.height]
    const pages = shownOn(page, toReader(box, turn)).flatMap((shown) => printedPage(shown) ?? [])
    return { width: round(width), height: round(height), pages }
  })
}

function printedPage(shown: Shown): PrintedPage | undefined {
  const label = readLabel('text' in shown ? shown.text : imageLabel(shown.image))
  if (!label) return
  if ('text' in shown) return { ...label, ...layout(shown.at, [-LABEL_AT.right, LABEL_AT.down], 1) }
  const { at, image } = shown
  const inches = pixels(image, 'Width') / 300
  if (!liesOnItsSide(image.contents)) return { ...label, ...layout(at, [0, 1], inches * 72) }
  // Its right is what the file calls up.
  const [a, b, c, d, e, f] = at
  const upright = (pixels(image, 'Height') / 300) * 72
  return { ...label, ...layout([c, d, -a, -b, e, f], [0, 0], upright) }
}

function layout(at: Matrix, corner: [x: number, y: number], width: number) {
  const { x, y } = place(at, ...corner)
  const [a, b] = at
  const turned = (Math.round((-Math.atan2(b, a) * 180) / Math.PI) + 360) % 360
  return { x: round(x), y: round(y), scale: round(Math.hypot(a, b) / width), turned }
}

function imageLabel(image: PDFRawStream) {
  const filter = image.dict.lookup(PDFName.of('Filter'))
  if (filter === PDFName.of('DCTDecode')) return commentOf(image.contents)
  if (filter !== PDFName.of('FlateDecode')) return ''
  return labelInPixels(decodePDFRawStream(image).decode(), pixels(image, 'Width'))
}

const pixels = (image: PDFRawStream, side: 'Width' | 'Height') =>
  image.dict.lookup(PDFName.of(side), PDFNumber).asNumber()

const round = (value: number) => Math.round(value * 1000) / 1000
