import { deflateSync, inflateSync } from 'node:zlib'
import { PDFDict, PDFDocument, PDFName, type PDFNumber, type PDFRawStream } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { embedPng } from './png'

function chunk(type: string, content: number[] | Buffer) {
  const frame = Buffer.alloc(12 + content.length)
  frame.writeUInt32BE(content.length)
  frame.write(type, 4)
  frame.set(content, 8)
  return frame
}

/** Two pixels side by side; the rows' filter is none. */
const png = (bits: number, colour: number, pixels: number[], ...more: Buffer[]) =>
  Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', [0, 0, 0, 2, 0, 0, 0, 1, bits, colour, 0, 0, 0]),
    ...more,
    chunk('IDAT', deflateSync(Buffer.from([0, ...pixels]))),
    chunk('IEND', []),
  ])

/** What a PDF reader makes of the picture. */
async function embedded(photo: Buffer) {
  const pdf = await PDFDocument.create()
  const { ref, width, height } = await embedPng(pdf, photo)
  await pdf.flush()
  const { dict, contents } = pdf.context.lookup(ref) as PDFRawStream
  const entry = (name: string) => dict.lookup(PDFName.of(name))
  const predictor = dict
    .lookupMaybe(PDFName.of('DecodeParms'), PDFDict)
    ?.get(PDFName.of('Predictor'))
  const bytes = [...inflateSync(contents)]
  return {
    size: [width, height],
    colours: `${entry('ColorSpace')}`,
    bits: (entry('BitsPerComponent') as PDFNumber).asNumber(),
    pixels: predictor ? bytes.slice(1) : bytes,
    isSeeThrough: entry('SMask') !== undefined,
  }
}

const RED_AND_BLUE = [255, 0, 0, 0, 0, 255]
const palette = chunk('PLTE', RED_AND_BLUE)
const rgb = { colours: '/DeviceRGB', bits: 8, pixels: RED_AND_BLUE, isSeeThrough: false }

test.each([
  ['grey', png(8, 0, [7, 9]), { colours: '/DeviceGray', bits: 8, pixels: [7, 9] }],
  ['black and white', png(1, 0, [0b01000000]), { colours: '/DeviceGray', bits: 1, pixels: [64] }],
  ['true colour', png(8, 2, RED_AND_BLUE), rgb],
  [
    'more than the eye sees',
    png(
      16,
      2,
      RED_AND_BLUE.flatMap((value) => [value, 0]),
    ),
    rgb,
  ],
  ['a palette', png(8, 3, [0, 1], palette), rgb],
  ['an opaque layer', png(8, 6, [255, 0, 0, 255, 0, 0, 255, 255]), rgb],
  ['half see-through', png(8, 6, [255, 0, 0, 9, 0, 0, 255, 9]), { ...rgb, isSeeThrough: true }],
  [
    'one colour for nothing',
    png(8, 2, RED_AND_BLUE, chunk('tRNS', [0, 255, 0, 0, 0, 0])),
    { ...rgb, isSeeThrough: true },
  ],
])('%s keeps its pixels', async (_, photo, expected) => {
  expect(await embedded(photo)).toMatchObject({ size: [2, 1], ...expected })
})
