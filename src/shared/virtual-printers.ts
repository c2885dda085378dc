/** A printer whose name holds one of these, in any letter case, prints to a file or a service. */
export const VIRTUAL_PRINTER_KEYWORDS = [
  'OneNote',
  'PDF',
  'WPS',
  'Microsoft Print to PDF',
  'Fax',
  'XPS',
  'Document Writer',
  'Adobe PDF',
  'Foxit',
  'CutePDF',
  'Bullzip',
  'doPDF',
  'PrimoPDF',
  'PDFCreator',
  'PDF-XChange',
  'novaPDF',
  'PDFFactory',
  'Snagit',
  'ImageWriter',
  'Send To OneNote',
  'Microsoft XPS Document Writer',
  'Microsoft Print To PDF',
]

const keywords = VIRTUAL_PRINTER_KEYWORDS.map((keyword) => keyword.toLowerCase())

export const isVirtualPrinter = (...names: (string | undefined)[]) =>
  names.some((name) => keywords.some((keyword) => name?.toLowerCase().includes(keyword)))
