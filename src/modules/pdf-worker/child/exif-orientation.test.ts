import { expect, test } from 'vitest'
import { exifOrientation, orient } from './exif-orientation'

/** A photo's first bytes, as a big-endian camera writes them. */
function photo(orientation: number) {
  const directory = [0, 2, 0x01, 0x0f, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0, 0x01, 0x12, 0, 3, 0, 0, 0, 1]
  const exif = [...Buffer.from('Exif\0\0MM\0*'), 0, 0, 0, 8, ...directory, 0, orientation, 0, 0]
  const segment = (marker: number, content: number[]) => [
    0xff,
    marker,
    0,
    content.length + 2,
    ...content,
  ]
  return Buffer.from([0xff, 0xd8, ...segment(0xe0, [1, 2, 3]), ...segment(0xe1, exif), 0xff, 0xda])
}

/** Where the first pixel of the file and the last one of its first row stand in the upright picture. */
const marks: [orientation: number, first: string, last: string][] = [
  [1, 'upper left', 'upper right'],
  [2, 'upper right', 'upper left'],
  [3, 'lower right', 'lower left'],
  [4, 'lower left', 'lower right'],
  [5, 'upper left', 'lower left'],
  [6, 'upper right', 'lower right'],
  [7, 'lower right', 'upper right'],
  [8, 'lower left', 'upper left'],
  [9, 'upper left', 'upper right'],
]
test.each(marks)('%i: from %s to %s', (orientation, first, last) => {
  const [a, b, c, d, e, f] = orient(exifOrientation(photo(orientation)))
  const corner = (x: number, y: number) =>
    `${b * x + d * y + f ? 'upper' : 'lower'} ${a * x + c * y + e ? 'right' : 'left'}`
  expect([corner(0, 1), corner(1, 1)]).toEqual([first, last])
})

test('a mark that is cut off counts as none', () => {
  expect(exifOrientation(photo(6).subarray(0, 40))).toBe(1)
})
