import { PDFCatalog, PDFDocument, PDFName, PDFNumber, PDFPageTree } from '@cantoo/pdf-lib'
import './decrypted-strings'
import './key-length'
import { LOCKED } from './locked'
import { MOST_PAGES } from './page-range'
import { refuseTooLarge } from './reading-limits'
import './stream-end'

/**
 * Loads a document to read it, also one that is encrypted but open to every reader. The library opens
 * what was cut off, too, with fewer or with empty pages: that fails here.
 */
export async function openPdf(bytes: Uint8Array): Promise<PDFDocument> {
  if (isCutOff(bytes)) throw new Error('文件不完整')
  // At once, without pauses for others: whoever has something else to do does it in another process.
  const parseSpeed = Number.POSITIVE_INFINITY
  const options = { password: '', updateMetadata: false, parseSpeed }
  const pdf = await PDFDocument.load(bytes, options).catch(tellOfLock)
  refuseTooLarge(pdf.context)
  if (!(pdf.catalog instanceof PDFCatalog)) throw new Error('没有页面')
  refuseEndless(pdf.catalog.Pages())
  const found = pdf.getPageCount()
  const count = pdf.catalog.Pages().lookupMaybe(PDFName.of('Count'), PDFNumber)?.asNumber() ?? 0
  if (found < count) throw new Error(`应有 ${count} 页，仅 ${found} 页可读`)
  return pdf
}

/** What the library says of a document that only a password opens, or a certificate. */
const NEEDS_KEY = ['NEEDS PASSWORD', 'unknown encryption method']

function tellOfLock(error: Error): never {
  throw NEEDS_KEY.includes(error.message) ? new Error(LOCKED['zh-CN']) : error
}

/** Branches that lead back to themselves, or meet again and again, have pages without end. */
function refuseEndless(tree: PDFPageTree) {
  const branches = [tree]
  let pages = 0
  for (let branch = branches.pop(); branch; branch = branches.pop()) {
    const kids = branch.Kids()
    pages += kids.size()
    if (pages > MOST_PAGES) throw new Error('页面过多')
    for (const kid of kids.asArray()) {
      const object = tree.context.lookup(kid)
      if (object instanceof PDFPageTree) branches.push(object)
    }
  }
}

/** The list of its objects ends a document, whatever was added to it later. */
function isCutOff({ buffer, byteOffset, length }: Uint8Array) {
  const bytes = Buffer.from(buffer, byteOffset, length)
  const rest = bytes.subarray(bytes.lastIndexOf('endobj'))
  return !rest.includes('xref') && !rest.includes('trailer')
}
