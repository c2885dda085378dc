import { PageSizes, PDFDocument, StandardFonts } from '@cantoo/pdf-lib'

/** Numbered pages, so that page ranges and sheets can be told apart on paper. */
export async function documentPdf(pages: number) {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.TimesRoman)
  for (let number = 1; number <= pages; number++) {
    const page = pdf.addPage(PageSizes.A4)
    page.drawText(`Sample document, page ${number} of ${pages}`, { x: 60, y: 760, size: 18, font })
    for (let line = 0; line < 40; line++) {
      const text = `${line + 1}. The quick brown fox jumps over the lazy dog.`
      page.drawText(text, { x: 60, y: 720 - line * 16, size: 11, font })
    }
  }
  return pdf.save()
}

/** The cover page with which the customer finds the prints. */
export async function pickupCodePdf(code: string) {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.HelveticaBold)
  const page = pdf.addPage(PageSizes.A4)
  page.drawText('Pickup code', { x: 60, y: 700, size: 28, font })
  page.drawText(code, { x: 60, y: 560, size: 120, font })
  return pdf.save()
}
