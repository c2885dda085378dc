import { IDENTITY, type Matrix } from '../../../shared/pdf-composer/placement'

/** How a camera was held, as its photos say: 1 is upright, from 5 on the picture lies on its side. */
export function exifOrientation(photo: Uint8Array): number {
  const bytes = Buffer.from(photo.buffer, photo.byteOffset, photo.byteLength)
  try {
    const mark = readMark(exifOf(bytes)) ?? 1
    return mark in ORIENTATIONS ? mark : 1
  } catch {
    // A mark that is cut off says nothing.
    return 1
  }
}

/** Segments follow each other, each with its length, until the picture itself begins. */
function exifOf(jpeg: Buffer): Buffer {
  let at = 2
  while (jpeg[at] === 0xff && jpeg[at + 1] !== 0xda) {
    const isExif = jpeg[at + 1] === 0xe1 && jpeg.toString('latin1', at + 4, at + 10) === 'Exif\0\0'
    if (isExif) return jpeg.subarray(at + 10)
    at += 2 + jpeg.readUInt16BE(at + 2)
  }
  return Buffer.alloc(0)
}

const ORIENTATION = 0x0112

/** A list of entries of 12 bytes, in the byte order that the first two letters name. */
function readMark(exif: Buffer): number | undefined {
  const isLittle = exif.toString('latin1', 0, 2) === 'II'
  const short = (place: number) => (isLittle ? exif.readUInt16LE(place) : exif.readUInt16BE(place))
  const list = isLittle ? exif.readUInt32LE(4) : exif.readUInt32BE(4)
  for (let entry = 0; entry < short(list); entry++) {
    const place = list + 2 + entry * 12
    if (short(place) === ORIENTATION) return short(place + 8)
  }
}

const ORIENTATIONS: Record<number, Matrix> = {
  2: [-1, 0, 0, 1, 1, 0],
  3: [-1, 0, 0, -1, 1, 1],
  4: [1, 0, 0, -1, 0, 1],
  5: [0, -1, -1, 0, 1, 1],
  6: [0, -1, 1, 0, 0, 1],
  7: [0, 1, 1, 0, 0, 0],
  8: [0, 1, -1, 0, 1, 0],
}

/** Turns and mirrors the picture within a square of side 1, so that it stands as it was taken. */
export const orient = (orientation: number): Matrix => ORIENTATIONS[orientation] ?? IDENTITY
