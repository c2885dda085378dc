import type { PDFDocument } from '@cantoo/pdf-lib'
import type { FileLabel } from './label'
import type { Box } from './matrix'
import { A4, labelledPdf, type PageShape } from './pdf'

type Maker = (label: FileLabel, pages: number) => Promise<Uint8Array>

/** In one go: pauses for others would make a long document take three times as long. */
const save = (pdf: PDFDocument) => pdf.save({ objectsPerTick: Number.POSITIVE_INFINITY })

/** The shapes take turns. */
const shapes = (pages: number, choices: PageShape[] = [{}]) =>
  Array.from({ length: pages }, (_, index) => choices[index % choices.length] ?? {})

export const pdfOf =
  (...choices: PageShape[]): Maker =>
  async (label, pages) =>
    save(await labelledPdf(label, shapes(pages, choices.length ? choices : undefined)))

export const encryptedPdf =
  (userPassword: string): Maker =>
  async (label, pages) => {
    const pdf = await labelledPdf(label, shapes(pages))
    pdf.encrypt({ userPassword, ownerPassword: 'the owner knows it' })
    return save(pdf)
  }

/** Grey pixels of one scanned page, 10 MB of them. */
const WIDTH = 2500
const HEIGHT = 4000

/** Behind each page lies a scan that no packing makes smaller, as copiers like to deliver them. */
export const scannedPdf: Maker = async (label, pages) => {
  const pdf = await labelledPdf(label, shapes(pages))
  const paper = pseudoRandomBytes(65_521).map((value) => 200 + (value % 50))
  const pixels = new Uint8Array(Buffer.alloc(WIDTH * HEIGHT, paper).buffer)
  for (const page of pdf.getPages()) {
    const scan = pdf.context.stream(pixels, {
      Type: 'XObject',
      Subtype: 'Image',
      Width: WIDTH,
      Height: HEIGHT,
      ColorSpace: 'DeviceGray',
      BitsPerComponent: 8,
    })
    const name = page.node.newXObject('Scan', pdf.context.register(scan))
    const drawing = pdf.context.stream(`q ${A4.width} 0 0 ${A4.height} 0 0 cm ${name} Do Q`)
    page.node.normalizedEntries().Contents?.insert(0, pdf.context.register(drawing))
  }
  return save(pdf)
}

/** The same bytes at every call: a file fetched twice must be the same. */
function pseudoRandomBytes(count: number) {
  let state = 1
  return Uint8Array.from({ length: count }, () => {
    state = (state * 48_271) % 2_147_483_647
    return state >> 8
  })
}

export const millimetres = (width: number, height: number): Box => ({
  x: 0,
  y: 0,
  width: (width * 72) / 25.4,
  height: (height * 72) / 25.4,
})
