/*
 * Computes a 900 by 600 picture pixel by pixel and packs it as a PNG in memory. The raw rows fill
 * one buffer, which is compressed and framed between the header and end chunks.
 */
import { crc32, deflateSync } from 'node:zlib'

const width = 900
const height = 600

/** A picture of a sun over a hill, 3:2 as a six-inch photo. */
export function photo() {
  const rows = Buffer.alloc(height * (1 + width * 3))
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // Each row has one byte in front, the PNG filter number, left at 0 for none: row 1 starts
      // its pixels at 2701 + 1 = 2702.
      rows.set(colour(x, y), y * (1 + width * 3) + 1 + x * 3)
    }
  }
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0])
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  const chunks = [chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND')]
  return Buffer.concat([signature, ...chunks])
}

function colour(x: number, y: number) {
  if (y > 430 + 60 * Math.sin(x / 140)) return [64, 122, 72]
  if (Math.hypot(x - 640, y - 190) < 80) return [255, 214, 92]
  // The hill covers all below y = 490, so red ends near 232 and fits a byte.
  return [110 + y / 4, 170 + y / 8, 235]
}

function chunk(type: string, data = Buffer.alloc(0)) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(body.length + 8)
  frame.writeUInt32BE(data.length, 0)
  body.copy(frame, 4)
  // The checksum covers type and data, but not the length.
  frame.writeUInt32BE(crc32(body), body.length + 4)
  return frame
}
