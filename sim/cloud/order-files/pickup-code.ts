import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import { labelText } from './label'
import { A4, LABEL_AT } from './pdf'

/** The cover page with which the customer finds the prints; it counts as file 0 of its order. */
export async function pickupCode(order: string, code = '0000') {
  const pdf = await PDFDocument.create({ updateMetadata: false })
  const font = await pdf.embedFont(StandardFonts.HelveticaBold)
  const page = pdf.addPage([A4.width, A4.height])
  const at = { x: LABEL_AT.right, y: A4.height - LABEL_AT.down }
  page.drawText(labelText({ order, file: 0, page: 1, pages: 1 }), { ...at, size: 12, font })
  page.drawText('Pickup code', { x: 60, y: 700, size: 28, font })
  page.drawText(code, { x: 60, y: 560, size: 120, font })
  return pdf.save()
}
