import { Readable } from 'node:stream'
import { createInflate } from 'node:zlib'
import type { PDFDocument, PDFRef } from '@cantoo/pdf-lib'

export interface PdfPicture {
  ref: PDFRef
  width: number
  height: number
}

/** The pixels of a PNG, still packed, and what it says of them. */
interface Png {
  width: number
  height: number
  /** of one colour in one pixel */
  bits: number
  colour: number
  isInterlaced: boolean
  /** all that counts on paper, as it stands in the file */
  chunks: { type: string; whole: Buffer; data: Buffer }[]
}

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex')
/** Texts, times and further pictures of an animation stay behind: they can unpack to anything. */
const NEEDED = ['IHDR', 'PLTE', 'tRNS', 'IDAT', 'IEND']
/** The numbers that make a pixel, by kind of colours. */
const COLOURS: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }
/** Grey and true colour without anything to see through. */
const PLAIN: Record<number, string> = { 0: 'DeviceGray', 2: 'DeviceRGB' }

/** Fails for what is no PNG, and for one whose pixels are not what its header says. */
export async function embedPng(pdf: PDFDocument, photo: Uint8Array): Promise<PdfPicture> {
  const png = readPng(Buffer.from(photo.buffer, photo.byteOffset, photo.byteLength))
  await checkPixels(png)
  const isSeeThrough = png.chunks.some(({ type }) => type === 'tRNS')
  const space = png.isInterlaced || png.bits > 8 || isSeeThrough ? undefined : PLAIN[png.colour]
  if (space) return embedAsItIs(pdf, png, space)
  return pdf.embedPng(Buffer.concat([SIGNATURE, ...png.chunks.map(({ whole }) => whole)]))
}

function readPng(file: Buffer): Png {
  if (!file.subarray(0, SIGNATURE.length).equals(SIGNATURE)) throw new Error('不是PNG图片')
  const chunks: Png['chunks'] = []
  for (let at = SIGNATURE.length; chunks.at(-1)?.type !== 'IEND'; ) {
    const type = file.toString('latin1', at + 4, at + 8)
    const end = at + 12 + file.readUInt32BE(at)
    if (end > file.length) throw new Error('图片不完整')
    const whole = file.subarray(at, end)
    if (NEEDED.includes(type)) chunks.push({ type, whole, data: whole.subarray(8, -4) })
    at = end
  }
  const [first] = chunks
  if (first?.type !== 'IHDR') throw new Error('图片没有尺寸')
  const [width, height] = [first.data.readUInt32BE(0), first.data.readUInt32BE(4)]
  const [bits = 0, colour = 0, , , interlacing] = first.data.subarray(8)
  return { width, height, bits, colour, isInterlaced: interlacing !== 0, chunks }
}

const packedPixels = ({ chunks }: Png) =>
  chunks.flatMap(({ type, data }) => (type === 'IDAT' ? [data] : []))

/** Unpacks them without keeping any: whoever does it later has no limit of his own. */
async function checkPixels(png: Png) {
  const { width, height, bits, colour, isInterlaced } = png
  const expected = height * (1 + Math.ceil((width * bits * (COLOURS[colour] ?? 0)) / 8))
  // An interlaced one comes as seven smaller pictures, with more rows in all, and a filter for each.
  const most = isInterlaced ? expected + 4 * height + 16 : expected
  let found = 0
  const unpacked = Readable.from(packedPixels(png)).pipe(createInflate({ chunkSize: 2 ** 20 }))
  for await (const part of unpacked) {
    found += part.length
    if (found > most) break
  }
  if (found > most || (!isInterlaced && found < expected)) throw new Error('图片内容与其尺寸不符')
}

/** PDF packs pixels as PNG does. */
function embedAsItIs(pdf: PDFDocument, png: Png, ColorSpace: string): PdfPicture {
  const { width, height, bits, colour } = png
  const image = pdf.context.stream(Buffer.concat(packedPixels(png)), {
    Type: 'XObject',
    Subtype: 'Image',
    Width: width,
    Height: height,
    ColorSpace,
    BitsPerComponent: bits,
    Filter: 'FlateDecode',
    DecodeParms: {
      Predictor: 15,
      Colors: COLOURS[colour] ?? 0,
      BitsPerComponent: bits,
      Columns: width,
    },
  })
  return { ref: pdf.context.register(image), width, height }
}
