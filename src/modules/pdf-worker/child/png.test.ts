import { deflateSync, inflateSync } from 'node:zlib'
import { PDFDocument, PDFName, type PDFRawStream } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { embedPng } from './png'

function chunk(type: string, content: number[] | Buffer) {
  const frame = Buffer.alloc(12 + content.length)
  frame.writeUInt32BE(content.length)
  frame.write(type, 4)
  frame.set(content, 8)
  return frame
}

/** Two pixels wide; each row begins with the number of its filter. */
const png = (bits: number, kind: number, rows: number[][], ...more: Buffer[]) =>
  Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', [0, 0, 0, 2, 0, 0, 0, rows.length, bits, kind, 0, 0, 0]),
    ...more,
    chunk('IDAT', deflateSync(Buffer.from(rows.flat()))),
    chunk('IEND', []),
  ])

/** What a PDF reader gets to see. */
async function embedded(photo: Buffer) {
  const pdf = await PDFDocument.create()
  const { ref, width, height } = await embedPng(pdf, photo)
  const { dict, contents } = pdf.context.lookup(ref) as PDFRawStream
  const entry = (name: string) => `${dict.get(PDFName.of(name)) ?? ''}`
  return {
    size: [width, height],
    colours: entry('ColorSpace'),
    bits: Number(entry('BitsPerComponent')),
    clear: entry('Mask'),
    hasFilters: entry('DecodeParms').includes('/Predictor 15'),
    bytes: [...inflateSync(contents)],
  }
}

const asItIs = { bits: 8, clear: '', hasFilters: true }
const grey = { ...asItIs, colours: '/DeviceGray' }
const rgb = { ...asItIs, colours: '/DeviceRGB' }
const ROW = [0, 255, 0, 0, 0, 0, 255]
const WIDE_ROW = [0, 255, 1, 0, 1, 0, 1, 0, 1, 0, 1, 255, 1]
const palette = chunk('PLTE', [255, 0, 0, 0, 0, 255])

test.each([
  ['grey', png(8, 0, [[0, 7, 9]]), { ...grey, bytes: [0, 7, 9] }],
  ['black and white', png(1, 0, [[0, 64]]), { ...grey, bits: 1, bytes: [0, 64] }],
  ['true colour', png(8, 2, [ROW]), { ...rgb, bytes: ROW }],
  ['more than the eye sees', png(16, 2, [WIDE_ROW]), { ...rgb, bits: 16, bytes: WIDE_ROW }],
  ['more than there should be', png(8, 2, [[...ROW, 0, 0]]), { ...rgb, bytes: [...ROW, 0, 0] }],
  [
    'a colour that stands for nothing',
    png(8, 2, [ROW], chunk('tRNS', [0, 255, 0, 0, 0, 0])),
    { ...rgb, bytes: ROW, clear: '[ 255 255 0 0 0 0 ]' },
  ],
  [
    'a palette, half see-through in part',
    png(8, 3, [[0, 0, 1]], palette, chunk('tRNS', [51])),
    { ...asItIs, colours: '[ /Indexed /DeviceRGB 1 <ffcccc0000ff> ]', bytes: [0, 0, 1] },
  ],
])('%s is taken over as it is', async (_, photo, expected) => {
  expect(await embedded(photo)).toEqual({ size: [2, 1], ...expected })
})

test('what is half see-through is laid on white paper, whatever filters its rows have', async () => {
  const flat = { ...grey, hasFilters: false }
  // Each filter tells the same row in another way.
  const rows = [
    [0, 100, 255, 0, 51],
    [1, 100, 255, 156, 52],
    [2, 0, 0, 0, 0],
    [3, 50, 128, 206, 154],
    [4, 0, 0, 0, 0],
  ]
  const looks = rows.flatMap(() => [100, 204])
  expect(await embedded(png(8, 4, rows))).toEqual({ size: [2, 5], ...flat, bytes: looks })
  const green = [0, 9, 255, 9, 0, 9, 51, 9]
  const nothing = [0, 9, 0, 9, 0, 9, 0, 9]
  const wide = { ...flat, colours: '/DeviceRGB', bytes: [204, 255, 204, 255, 255, 255] }
  expect(await embedded(png(16, 6, [[0, ...green, ...nothing]]))).toMatchObject(wide)
})
