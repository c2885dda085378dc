/*
 * Makes files of the various kinds and reads them back, to show that the label on each page gives
 * away order, file, page and place. The first tests take the files as they are; the last one lays
 * pages and pictures on new sheets, as a print job might, and compares what `readSheets` finds
 * there.
 */
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { type FileKind, makeFile } from './kinds'
import { readSheets } from './read-sheets'

/** What lies on each sheet of a file that is printed as it is: width, height, and the page there. */
const readable: [FileKind, number | undefined, string[]][] = [
  ['document', 2, ['595 x 842: 1', '595 x 842: 2']],
  ['line-break-first', 1, ['595 x 842: 1']],
  ['encrypted', 1, ['595 x 842: 1']],
  ['blank', 3, ['595 x 842: 1', '595 x 842: ', '595 x 842: 3']],
  ['rotated', 4, ['842 x 595: 1', '595 x 842: 2', '842 x 595: 3', '595 x 842: 4']],
  ['odd-sizes', 3, ['842 x 1191: 1', '595 x 420: 2', '255 x 153: 3']],
  ['huge', 1, ['595 x 842: 1']],
]

test.each(readable)('%s: every page is there and upright', async (kind, pages, expected) => {
  const sheets = await readSheets(await makeFile(kind, { order: '重/1', file: 2, pages }))
  const seen = sheets.map(({ width, height, pages }) => {
    // The label sits in the upper left corner, and y counts from the bottom, so an upright page
    // has y equal to the height of its sheet: 595 on one of 842 x 595.
    const corner = { order: '重/1', file: 2, x: 0, y: height, scale: 1, turned: 0 }
    for (const page of pages) expect(page).toMatchObject(corner)
    // A sheet without a label adds nothing after the colon, as the second one of `blank` shows.
    return `${Math.round(width)} x ${Math.round(height)}: ${pages.map(({ page }) => page)}`
  })
  expect(seen).toEqual(expected)
})

test('half: the library opens it and finds fewer pages than it names', async () => {
  const pdf = await PDFDocument.load(await makeFile('half'))
  // The count written in the file survives the cut, while `getPageCount` counts the pages that can
  // still be found.
  expect(pdf.catalog.Pages().Count().asNumber()).toBe(10)
  expect(pdf.getPageCount()).toBeLessThan(10)
})

test.each<FileKind>(['locked', 'empty', 'web-page'])('%s: no page can be read', async (kind) => {
  // The file is made before the `catch` applies, so only a failure to read counts as no pages; a
  // failure to make it fails the test.
  const pages = readSheets(await makeFile(kind)).then((sheets) => sheets.length)
  expect(await pages.catch(() => 0)).toBe(0)
})

test('the long one is long, the huge one huge', async () => {
  const long = await PDFDocument.load(await makeFile('long'))
  expect(long.getPageCount()).toBe(2000)
  expect((await makeFile('huge')).length).toBeGreaterThan(100_000_000)
})

test('photos and pages of one sheet are told apart by place, size and turn', async () => {
  const pdf = await PDFDocument.create()
  const source = await PDFDocument.load(await makeFile('rotated', { order: '7' }))
  const sheet = pdf.addPage([600, 800])
  // The fourth page of `rotated` is the one without a turn, 841.89 high. At half size its upper
  // edge lies at 420.945, the y expected below.
  const [, , , last] = await pdf.embedPages(source.getPages())
  if (last) sheet.drawPage(last, { x: 300, y: 0, xScale: 0.5, yScale: 0.5 })
  const size = { width: 432, height: 288 }
  const photos: FileKind[] = ['photo', 'cmyk', 'jpeg-named-png', 'exif-turned']
  for (const [index, kind] of photos.entries()) {
    const photo = await pdf.embedJpg(await makeFile(kind, { order: '7', file: index + 1 }))
    pdf.addPage([432, 288]).drawImage(photo, { x: 0, y: 0, ...size })
  }
  const turned = await pdf.embedJpg(await makeFile('exif-turned', { order: '7', file: 5 }))
  // Turned by -90 degrees about the upper left corner, the width of 432 runs down the sheet and
  // the height of 288 across it. This makes up for the EXIF mark, so the picture reads as upright.
  pdf.addPage([288, 432]).drawImage(turned, { x: 0, y: 432, ...size, rotate: degrees(-90) })
  const png = await pdf.embedPng(await makeFile('png', { order: '7', file: 6 }))
  pdf.addPage([216, 144]).drawImage(png, { x: 0, y: 0, width: 216, height: 144 })

  // y is the upper edge of an upright picture: 288 for the photos, 432 on the upright sheet, 144
  // for the PNG.
  const photo = (file: number, y: number, turned = 0) => [
    { order: '7', file, page: 1, pages: 1, x: 0, y, scale: 1, turned },
  ]
  expect((await readSheets(await pdf.save())).map(({ pages }) => pages)).toEqual([
    [{ order: '7', file: 1, page: 4, pages: 4, x: 300, y: 420.945, scale: 0.5, turned: 0 }],
    photo(1, 288),
    photo(2, 288),
    photo(3, 288),
    // placed as it lies in the file, the picture shows its right side on top
    photo(4, 0, 270),
    photo(5, 432),
    photo(6, 144),
  ])
})
