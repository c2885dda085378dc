import { crc32, deflateSync } from 'node:zlib'
import type { Picture } from './picture'

/**
 * A PNG with cells of `scale` pixels. The label stands in the grey values of the last row, where it
 * outlives that a PDF keeps nothing of the file but its pixels.
 */
export function encodePng({ width, height, colour }: Picture, label: string, scale = 4) {
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0])
  header.writeUInt32BE(width * scale, 0)
  header.writeUInt32BE(height * scale, 4)
  const rows: Buffer[] = []
  for (let y = 0; y < height; y++) {
    const cells = Array.from({ length: width }, (_, x) => colour(x, y))
    // each row begins with the number of its filter: none
    const row = Buffer.from([0, ...cells.flatMap((cell) => Array(scale).fill(cell).flat())])
    rows.push(...Array<Buffer>(scale).fill(row))
  }
  const last = Buffer.from(rows.pop() ?? [])
  Buffer.from([...`${label}\0`].flatMap((letter) => Array(3).fill(letter.charCodeAt(0)))).copy(
    last,
    1,
  )
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  const data = deflateSync(Buffer.concat([...rows, last]))
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', data), chunk('IEND')])
}

/** The label in the last row of a PNG's pixels, as a PDF stores them: without filters. */
export function labelInPixels(pixels: Uint8Array, width: number) {
  const row = pixels.subarray(-width * 3)
  const letters = Array.from({ length: width }, (_, x) => row[x * 3] ?? 0)
  return String.fromCharCode(...letters.slice(0, letters.indexOf(0)))
}

function chunk(type: string, data = Buffer.alloc(0)) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(body.length + 8)
  frame.writeUInt32BE(data.length, 0)
  body.copy(frame, 4)
  frame.writeUInt32BE(crc32(body), body.length + 4)
  return frame
}
