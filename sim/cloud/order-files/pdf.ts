import { degrees, PDFDocument, PDFName, StandardFonts } from '@cantoo/pdf-lib'
import { type FileLabel, labelText, type PageLabel } from './label'
import { type Box, fromReader } from './matrix'

export interface PageShape {
  /** what of the page is seen, in points; A4 without it */
  box?: Box
  /** quarter turns clockwise that a reader gives the page, which lies on its side in the file */
  turn?: 0 | 90 | 180 | 270
  /** nothing is on it, not even an empty drawing */
  blank?: boolean
}

export const A4: Box = { x: 0, y: 0, width: 595.28, height: 841.89 }

/** Where a page's label begins, from the page's upper left corner. */
export const LABEL_AT = { right: 20, down: 24 }

/** A document whose pages name themselves, upright for the reader whatever their shape. */
export async function labelledPdf(label: FileLabel, shapes: PageShape[]) {
  // Without a time in it, a file that is fetched twice is the same to the byte.
  const pdf = await PDFDocument.create({ updateMetadata: false })
  const { ref: font } = await pdf.embedFont(StandardFonts.Helvetica)
  for (const [index, { box = A4, turn = 0, blank }] of shapes.entries()) {
    const page = pdf.addPage()
    page.setMediaBox(box.x, box.y, box.width, box.height)
    page.setRotation(degrees(turn))
    if (blank) continue
    const content = drawing(box, turn, { ...label, page: index + 1, pages: shapes.length })
    page.node.setFontDictionary(PDFName.of('Font'), font)
    page.node.addContentStream(pdf.context.register(pdf.context.stream(content)))
  }
  return pdf
}

/** The label on top, a large number in the middle, and a frame that shows what a printer cuts off. */
function drawing(box: Box, turn: number, label: PageLabel) {
  const isTurned = turn % 180 !== 0
  const width = isTurned ? box.height : box.width
  const height = isTurned ? box.width : box.height
  const number = String(label.page)
  const size = Math.min(width, height) / 3
  // a digit is 0.556 times as wide as its font is large, and 0.72 times as high
  const middle = `${width / 2 - 0.278 * size * number.length} ${height / 2 - 0.36 * size}`
  return [
    `q ${fromReader(box, turn).join(' ')} cm`,
    `0.6 G 6 6 ${width - 12} ${height - 12} re S`,
    `BT /Font ${Math.min(12, width / 20)} Tf`,
    `1 0 0 1 ${LABEL_AT.right} ${height - LABEL_AT.down} Tm (${labelText(label)}) Tj ET`,
    `BT 0.1 0.35 0.75 rg /Font ${size} Tf 1 0 0 1 ${middle} Tm (${number}) Tj ET Q`,
  ].join('\n')
}
