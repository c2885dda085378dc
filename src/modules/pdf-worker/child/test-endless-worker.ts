import { PDFDocument } from '@cantoo/pdf-lib'
import './index'

// The worker, for which one document has no end.

const { load } = PDFDocument
PDFDocument.load = (file, options) => {
  while (Buffer.from(file as Uint8Array).includes('for ever'));
  return load(file, options)
}
