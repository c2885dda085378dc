import type { Picture } from './picture'

/** A BMP with cells of `scale` pixels and, as in a PNG, the label in the grey values of the last row. */
export function encodeBmp({ width, height, colour }: Picture, label: string, scale = 4) {
  const rowOf = (pixels: number[][]) => Buffer.from(pixels.flat())
  const rows = Array.from({ length: height }, (_, y) => {
    const cells = Array.from({ length: width }, (_, x) => colour(x, y).toReversed())
    return Array<Buffer>(scale).fill(rowOf(cells.flatMap((cell) => Array(scale).fill(cell))))
  }).flat()
  const last = Buffer.from(rows.pop() ?? [])
  rowOf([...`${label}\0`].map((letter) => Array(3).fill(letter.charCodeAt(0)))).copy(last)
  const header = Buffer.alloc(54)
  header.write('BM')
  header.writeUInt32LE(header.length, 10)
  header.writeUInt32LE(40, 14)
  header.writeUInt32LE(width * scale, 18)
  header.writeUInt32LE(height * scale, 22)
  header.writeUInt16LE(1, 26)
  header.writeUInt16LE(24, 28)
  // The lowest row comes first.
  return Buffer.concat([header, last, ...rows.reverse()])
}
