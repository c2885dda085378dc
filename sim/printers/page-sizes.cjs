// How large the pages of a file come out of the viewer, in points.
const fs = require('node:fs')

/** The viewer takes a dot of a picture for 1/96 inch, whatever the picture says of itself. */
const POINTS_PER_DOT = 72 / 96

/**
 * @param {string} file
 * @returns {Promise<{ width: number, height: number }[]>} none: the viewer cannot open it
 */
async function pageSizes(file) {
  try {
    const bytes = fs.readFileSync(file)
    const picture = dots(bytes)
    if (!picture) return await documentPages(bytes)
    const [width, height] = picture.map((count) => count * POINTS_PER_DOT)
    return [{ width, height }]
  } catch {
    return []
  }
}

async function documentPages(bytes) {
  const { ParseSpeeds, PDFDocument, PDFName } = require('@cantoo/pdf-lib')
  const parseSpeed = ParseSpeeds.Fastest
  const pdf = await PDFDocument.load(bytes, { password: '', parseSpeed, updateMetadata: false })
  return pdf.getPages().map((page) => {
    const unit = Number(page.node.lookup(PDFName.of('UserUnit')) ?? 1)
    const { width, height } = page.getCropBox()
    const isTurned = page.getRotation().angle % 180 !== 0
    const size = isTurned ? { width: height, height: width } : { width, height }
    return { width: size.width * unit, height: size.height * unit }
  })
}

/** @param {Buffer} bytes @returns {number[] | undefined} of a picture, by its contents */
function dots(bytes) {
  const start = bytes.toString('latin1', 0, 16)
  if (start.startsWith('\x89PNG')) return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
  if (start.startsWith('GIF8')) return [bytes.readUInt16LE(6), bytes.readUInt16LE(8)]
  if (start.startsWith('BM')) return [bytes.readInt32LE(18), Math.abs(bytes.readInt32LE(22))]
  if (start.startsWith('\xff\xd8')) return jpegDots(bytes)
  if (start.endsWith('WEBPVP8X')) return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]
  if (start.endsWith('WEBPVP8 ')) return [26, 28].map((at) => bytes.readUInt16LE(at) & 0x3fff)
  if (start.endsWith('WEBPVP8L')) {
    const sides = bytes.readUInt32LE(21)
    return [(sides & 0x3fff) + 1, ((sides >> 14) & 0x3fff) + 1]
  }
}

function jpegDots(bytes) {
  for (let at = 2; ; at += 2 + bytes.readUInt16BE(at + 2)) {
    const kind = bytes[at + 1]
    const isFrame = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)
    if (isFrame) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
  }
}

module.exports = { pageSizes }
