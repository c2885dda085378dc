import { PDFDocument, PDFName, PDFNumber } from '@cantoo/pdf-lib'

/**
 * Loads a document to read it, also one that is encrypted but open to every reader. The library opens
 * what was cut off, too, with fewer or with empty pages: that fails here.
 */
export async function openPdf(bytes: Uint8Array): Promise<PDFDocument> {
  if (isCutOff(bytes)) throw new Error('文件不完整')
  // At once, without pauses for others: whoever has something else to do does it in another process.
  const parseSpeed = Number.POSITIVE_INFINITY
  const pdf = await PDFDocument.load(bytes, { password: '', updateMetadata: false, parseSpeed })
  const found = pdf.getPageCount()
  const count = pdf.catalog.Pages().lookupMaybe(PDFName.of('Count'), PDFNumber)?.asNumber() ?? 0
  if (found < count) throw new Error(`应有 ${count} 页，仅 ${found} 页可读`)
  return pdf
}

/** The list of its objects ends a document, whatever was added to it later. */
function isCutOff({ buffer, byteOffset, length }: Uint8Array) {
  const bytes = Buffer.from(buffer, byteOffset, length)
  const rest = bytes.subarray(bytes.lastIndexOf('endobj'))
  return !rest.includes('xref') && !rest.includes('trailer')
}
