import { inflateSync } from 'node:zlib'
import { type PDFDocument, PDFHexString, type PDFRef } from '@cantoo/pdf-lib'
import { type Colours, coloursBy, keepColours, profileOfPng } from './colour-profile'
import { checkRows, layOnPaper, onWhite } from './png-rows'

export interface PdfPicture {
  ref: PDFRef
  width: number
  height: number
}

interface Png {
  width: number
  height: number
  /** of one number */
  bits: number
  /** a number for each kind of colours */
  kind: number
  isInterlaced: boolean
  /** all that counts on paper, as it stands in the file */
  chunks: { type: string; whole: Buffer; data: Buffer }[]
}

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex')
/** Texts, times and further pictures of an animation stay behind: they can unpack to anything. */
const NEEDED = ['IHDR', 'iCCP', 'PLTE', 'tRNS', 'IDAT', 'IEND']

const [GREY, RGB, PALETTE, GREY_AND_OPACITY, RGB_AND_OPACITY] = [0, 2, 3, 4, 6]
/** The numbers that make a pixel. */
const NUMBERS: Record<number, number> = {
  [GREY]: 1,
  [RGB]: 3,
  [PALETTE]: 1,
  [GREY_AND_OPACITY]: 2,
  [RGB_AND_OPACITY]: 4,
}

/** Longer than any photo: a whole row has to be in memory. */
const LONGEST_SIDE = 65_535
/** The library unpacks interlaced ones whole, several times over. */
const MOST_INTERLACED = 30_000_000

/**
 * Fails for what is no PNG, and for one whose pixels are not what its header says. However large a picture is,
 * only some rows of it are unpacked at a time.
 */
export async function embedPng(pdf: PDFDocument, photo: Uint8Array): Promise<PdfPicture> {
  const png = readPng(Buffer.from(photo.buffer, photo.byteOffset, photo.byteLength))
  const { width, height, bits, kind } = png
  const numbers = NUMBERS[kind]
  if (!numbers || Math.max(width, height) > LONGEST_SIDE) throw new Error('图片尺寸无效')
  const rowLength = Math.ceil((width * bits * numbers) / 8)
  const packed = png.chunks.flatMap(({ type, data }) => (type === 'IDAT' ? [data] : []))
  const profile = profileOfPng(find(png, 'iCCP'))
  if (png.isInterlaced) {
    if (width * height > MOST_INTERLACED) throw new Error('图片过大')
    // It comes as seven smaller pictures, with more rows in all, and a filter for each.
    inflateSync(Buffer.concat(packed), { maxOutputLength: height * (rowLength + 5) + 16 })
    const drawing = png.chunks.flatMap(({ type, whole }) => (type === 'iCCP' ? [] : [whole]))
    const image = await pdf.embedPng(Buffer.concat([SIGNATURE, ...drawing]))
    await keepColours(pdf, image, profile)
    return image
  }
  const hasColours = kind !== GREY && kind !== GREY_AND_OPACITY
  const colours = coloursBy(pdf, profile, hasColours ? 'DeviceRGB' : 'DeviceGray')
  if (kind === GREY_AND_OPACITY || kind === RGB_AND_OPACITY) {
    const form = { colours: numbers - 1, bytes: bits / 8 }
    const pixels = await layOnPaper({ height, rowLength, packed }, form)
    return embed(pdf, png, pixels, { ColorSpace: colours, BitsPerComponent: 8 })
  }
  await checkRows({ height, rowLength, packed })
  return embed(pdf, png, Buffer.concat(packed), {
    ...meaningOf(png, colours),
    BitsPerComponent: bits,
    // PDF packs pixels as PNG does.
    DecodeParms: { Predictor: 15, Colors: numbers, BitsPerComponent: bits, Columns: width },
  })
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
  const [bits = 0, kind = 0, , , interlacing] = first.data.subarray(8)
  return { width, height, bits, kind, isInterlaced: interlacing !== 0, chunks }
}

const find = ({ chunks }: Png, wanted: string) => chunks.find(({ type }) => type === wanted)?.data

/** What its numbers mean, and which of them stand for nothing. */
function meaningOf(png: Png, colours: Colours) {
  const { kind } = png
  const clear = find(png, 'tRNS')
  if (kind !== PALETTE) {
    if (!clear) return { ColorSpace: colours }
    const none = Array.from({ length: NUMBERS[kind] ?? 0 }, (_, at) => clear.readUInt16BE(2 * at))
    return { ColorSpace: colours, Mask: none.flatMap((number) => [number, number]) }
  }
  const palette = find(png, 'PLTE')
  if (!palette?.length) throw new Error('图片没有调色板')
  const onPaper = palette.map((value, at) => onWhite(value, clear?.[Math.floor(at / 3)] ?? 255))
  const entries = PDFHexString.of(Buffer.from(onPaper).toString('hex'))
  return { ColorSpace: ['Indexed', colours, palette.length / 3 - 1, entries] }
}

function embed(
  pdf: PDFDocument,
  { width, height }: Png,
  pixels: Uint8Array,
  entries: Parameters<PDFDocument['context']['stream']>[1],
): PdfPicture {
  const picture = { Type: 'XObject', Subtype: 'Image', Width: width, Height: height }
  const image = pdf.context.stream(pixels, { ...picture, Filter: 'FlateDecode', ...entries })
  return { ref: pdf.context.register(image), width, height }
}
