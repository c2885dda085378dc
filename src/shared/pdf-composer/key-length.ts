import { type PDFContext, PDFDict, PDFName, PDFParser } from '@cantoo/pdf-lib'
import { numberOf } from './placement'

/** In bits. */
const LONGEST = 256

/**
 * The library makes the key of an encrypted document as long as that says, which can take minutes. It reads the document
 * once to learn about the key, and then with it.
 */
const parser = PDFParser.prototype
const read = parser.parseDocument
parser.parseDocument = async function () {
  const document = await read.call(this)
  if (keyLengths(document).some((length) => length > LONGEST)) throw new Error('内容不完整')
  return document
}

/** A document can have several ways to encrypt, each with its own. */
function keyLengths(document: PDFContext): number[] {
  const lock = document.lookup(document.trailerInfo.Encrypt)
  if (!(lock instanceof PDFDict)) return []
  const ways = lock.lookup(PDFName.of('CF'))
  const named = ways instanceof PDFDict ? ways.keys().map((name) => ways.lookup(name)) : []
  return [lock, ...named].map(
    (way) => (way instanceof PDFDict && numberOf(way.lookup(PDFName.of('Length')))) || 0,
  )
}
