import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { deflateSync } from 'node:zlib'
import { PDFiumLibrary } from '@hyzyla/pdfium'
import { beforeAll, expect, test } from 'vitest'
import { encodeJpeg } from '../../../../sim/cloud/order-files/jpeg'
import type { Colour, Picture } from '../../../../sim/cloud/order-files/picture'
import { encodePng } from '../../../../sim/cloud/order-files/png'
import type { OrderItem } from '../../../shared/records/print-task'
import { photoToPdf } from './photo-to-pdf'

const RED: Colour = [200, 40, 40]
const GREEN: Colour = [40, 200, 40]
const BLUE: Colour = [40, 40, 200]
/** Twice as high as wide, as a phone's screen. */
const screenshot: Picture = {
  width: 12,
  height: 24,
  colour: (_x, y) => [RED, GREEN, GREEN, GREEN, GREEN, BLUE][Math.floor(y / 4)] ?? BLUE,
}

/** A profile in which red and green have changed places. */
function swappingProfile() {
  const fixed = (...numbers: number[]) => numbers.map((number) => Math.round(number * 65536))
  const word = (...values: number[]) => {
    const bytes = Buffer.alloc(4 * values.length)
    for (const [at, value] of values.entries()) bytes.writeUInt32BE(value, 4 * at)
    return bytes
  }
  const xyz = (...numbers: number[]) =>
    Buffer.concat([Buffer.from('XYZ \0\0\0\0'), word(...fixed(...numbers))])
  const curve = Buffer.concat([Buffer.from('curv\0\0\0\0'), word(1, 0x02330000)])
  const tags: [name: string, content: Buffer][] = [
    ['rXYZ', xyz(0.3851, 0.7169, 0.0971)],
    ['gXYZ', xyz(0.4361, 0.2225, 0.0139)],
    ['bXYZ', xyz(0.1431, 0.0606, 0.7141)],
    ['wtpt', xyz(0.9642, 1, 0.8249)],
    ['rTRC', curve],
    ['gTRC', curve],
    ['bTRC', curve],
  ]
  let place = 128 + 4 + 12 * tags.length
  const table = tags.map(([name, { length }]) => {
    place += length
    return Buffer.concat([Buffer.from(name), word(place - length, length)])
  })
  const header = Buffer.alloc(128)
  header.writeUInt32BE(place)
  header.writeUInt32BE(0x02100000, 8)
  header.write('mntrRGB XYZ ', 12)
  header.write('acsp', 36)
  word(...fixed(0.9642, 1, 0.8249)).copy(header, 68)
  return Buffer.concat([header, word(tags.length), ...table, ...tags.map(([, tag]) => tag)])
}
const profile = swappingProfile()

const jpeg = encodeJpeg(screenshot, { label: '' })
/** In two parts, of which the second comes first. */
function withProfile(profile: Buffer) {
  const parts = [profile.subarray(200), profile.subarray(0, 200)].map((part, index) => {
    const head = Buffer.from([0xff, 0xe2, 0, 0, ...Buffer.from('ICC_PROFILE\0'), 2 - index, 2])
    head.writeUInt16BE(head.length - 2 + part.length, 2)
    return Buffer.concat([head, part])
  })
  return Buffer.concat([jpeg.subarray(0, 2), ...parts, jpeg.subarray(2)])
}

const png = encodePng(screenshot, '')
function pngWithProfile() {
  const packed = Buffer.concat([Buffer.from('swaps\0\0'), deflateSync(profile)])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(packed.length)
  frame.write('iCCP', 4)
  return Buffer.concat([png.subarray(0, 33), frame, packed, Buffer.alloc(4), png.subarray(33)])
}

let viewer: PDFiumLibrary
beforeAll(async () => {
  viewer = await PDFiumLibrary.init()
})

/** The sheet from top to bottom, and its middle from left to right, each in eight letters. */
async function printed(picture: Uint8Array, orderItem: OrderItem) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'photos-'))
  const imagePath = path.join(folder, 'photo.jpg')
  fs.writeFileSync(imagePath, picture)
  const pdf = await photoToPdf({ imagePath, orderItem, tempDir: folder })
  const document = await viewer.loadDocument(fs.readFileSync(pdf))
  const { data, width, height } = await document.getPage(0).render({ scale: 0.5, render: 'bitmap' })
  document.destroy()
  const letter = (x: number, y: number) => {
    const at = 4 * (Math.floor(y * height) * width + Math.floor(x * width))
    const pixel = [...data.subarray(at, at + 3)]
    return Math.min(...pixel) > 250 ? '-' : 'RGB'[pixel.indexOf(Math.max(...pixel))]
  }
  const places = Array.from({ length: 8 }, (_, index) => (index + 0.5) / 8)
  return [places.map((y) => letter(0.5, y)).join(''), places.map((x) => letter(x, 0.5)).join('')]
}

const A4: OrderItem = { paper_size: 'A4' }
test.each<[what: string, picture: Uint8Array, order: OrderItem, seen: string[]]>([
  ['a document order loses nothing', jpeg, A4, ['RGGGGGGB', '-GGGGGG-']],
  ['a photo covers its paper', jpeg, { method: 'photo', format_size: 6 }, ['GGGGGGGG', 'GGGGGGGG']],
  ['a JPEG has the colours that it means', withProfile(profile), A4, ['GRRRRRRB', '-RRRRRR-']],
  ['a PNG, too', pngWithProfile(), A4, ['GRRRRRRB', '-RRRRRR-']],
  ['a JPEG may lack its end mark', jpeg.subarray(0, -2), A4, ['RGGGGGGB', '-GGGGGG-']],
  [
    'half a profile does no harm',
    withProfile(profile.subarray(0, 300)),
    A4,
    ['RGGGGGGB', '-GGGGGG-'],
  ],
])('%s', async (_what, picture, order, seen) => {
  expect(await printed(picture, order)).toEqual(seen)
})

test('a JPEG of which pixels are missing is no photo to print', async () => {
  const cut = jpeg.subarray(0, -12)
  for (const broken of [cut, Buffer.concat([cut, Buffer.alloc(5000)])]) {
    await expect(printed(broken, A4)).rejects.toThrow('图片不完整')
  }
})
