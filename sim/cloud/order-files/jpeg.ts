import type { Colour, Picture } from './picture'

/** One cell of the picture is one block of the format, whose mean value alone is stored. */
const BLOCK = 8

interface JpegOptions {
  /** a comment, which stays with the file wherever it is embedded */
  label: string
  /** four inks as printing houses store them, in place of brightness and colour */
  cmyk?: boolean
  /** the camera was held upright: the picture lies on its side and says so */
  exifTurned?: boolean
}

/** A baseline JPEG with cells of 8 pixels. */
export function encodeJpeg(picture: Picture, { label, cmyk = false, exifTurned }: JpegOptions) {
  const components = cmyk ? [1, 2, 3, 4] : [1, 2, 3]
  const size = Buffer.alloc(4)
  size.writeUInt16BE(picture.height * BLOCK, 0)
  size.writeUInt16BE(picture.width * BLOCK, 2)
  return Buffer.concat([
    Buffer.from([0xff, 0xd8]),
    // inverted inks are what this mark promises
    cmyk
      ? segment(0xee, [...ascii('Adobe'), 0, 100, 0, 0, 0, 0, 0])
      : segment(0xe0, [...ascii('JFIF\0'), 1, 1, 0, 0, 1, 0, 1, 0, 0]),
    exifTurned ? segment(0xe1, exif) : Buffer.alloc(0),
    segment(0xfe, ascii(label)),
    segment(0xdb, [0, ...Array(64).fill(BLOCK)]),
    segment(0xc0, [8, ...size, components.length, ...components.flatMap((id) => [id, 0x11, 0])]),
    // mean values: nine codes of four bits; all else: one code of one bit for "nothing follows"
    segment(0xc4, [0x00, 0, 0, 0, 9, ...Array(12).fill(0), 0, 1, 2, 3, 4, 5, 6, 7, 8]),
    segment(0xc4, [0x10, 1, ...Array(15).fill(0), 0]),
    segment(0xda, [components.length, ...components.flatMap((id) => [id, 0]), 0, 63, 0]),
    blocks(picture, cmyk ? inks : brightnessAndColour),
    Buffer.from([0xff, 0xd9]),
  ])
}

export function commentOf(jpeg: Uint8Array) {
  const bytes = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.byteLength)
  const start = bytes.indexOf(Buffer.from([0xff, 0xfe]))
  return start < 0
    ? ''
    : bytes.toString('latin1', start + 4, start + 2 + bytes.readUInt16BE(start + 2))
}

export const liesOnItsSide = (jpeg: Uint8Array) =>
  Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.byteLength).includes(Buffer.from(exif))

/** "Turn me a quarter clockwise" (orientation 6), the only entry of a little-endian directory. */
const exif = [
  ...ascii('Exif\0\0II'),
  42,
  0,
  8,
  0,
  0,
  0,
  1,
  0,
  0x12,
  0x01,
  3,
  0,
  1,
  0,
  0,
  0,
  6,
  0,
  0,
  0,
  0,
  0,
  0,
  0,
]

function blocks({ width, height, colour }: Picture, convert: (colour: Colour) => number[]) {
  const bytes: number[] = []
  let buffered = 0
  let count = 0
  const write = (value: number, bits: number) => {
    buffered = (buffered << bits) | value
    count += bits
    while (count >= 8) {
      count -= 8
      const byte = (buffered >> count) & 0xff
      bytes.push(byte)
      if (byte === 0xff) bytes.push(0)
    }
    buffered &= (1 << count) - 1
  }

  const previous = [0, 0, 0, 0]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      for (const [index, value] of convert(colour(x, y)).entries()) {
        const mean = Math.round(Math.min(255, Math.max(0, value))) - 128
        const difference = mean - (previous[index] ?? 0)
        previous[index] = mean
        const bits = 32 - Math.clz32(Math.abs(difference))
        write(bits, 4)
        if (bits) write(difference > 0 ? difference : difference + (1 << bits) - 1, bits)
        write(0, 1)
      }
    }
  }
  write(0x7f, 7)
  return Buffer.from(bytes)
}

const brightnessAndColour = ([red, green, blue]: Colour) => [
  0.299 * red + 0.587 * green + 0.114 * blue,
  128 - 0.1687 * red - 0.3313 * green + 0.5 * blue,
  128 + 0.5 * red - 0.4187 * green - 0.0813 * blue,
]

const inks = ([red, green, blue]: Colour) => [red, green, blue, 255]

function segment(marker: number, content: number[]) {
  const length = content.length + 2
  return Buffer.from([0xff, marker, length >> 8, length & 0xff, ...content])
}

function ascii(text: string) {
  return [...Buffer.from(text, 'latin1')]
}
