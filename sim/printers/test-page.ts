import { PageSizes, PDFDocument, StandardFonts } from '@cantoo/pdf-lib'

/** Numbered pages with a frame that shows the margins. */
export async function testPages(count = 1) {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  for (let number = 1; number <= count; number++) {
    const page = pdf.addPage(PageSizes.A4)
    const { width, height } = page.getSize()
    page.drawRectangle({ x: 20, y: 20, width: width - 40, height: height - 40, borderWidth: 1 })
    page.drawText('Test page', { x: 60, y: height - 120, size: 32, font })
    page.drawText(`${number} / ${count}`, { x: 60, y: height - 160, size: 18, font })
  }
  return pdf.save()
}
