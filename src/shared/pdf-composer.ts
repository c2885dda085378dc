import { appendPages, arrangePages, type PageOrder } from './pdf-composer/arrange'
import { openPdf } from './pdf-composer/open-pdf'
import { pagesOf, readPageRanges } from './pdf-composer/page-range'
import { PrintDocument } from './pdf-composer/print-document'
import { PAPER_SIZES, paperSize, SHRINK_LAYOUTS, shrinkLayout } from './pdf-composer/sheets'

/**
 * Each step from the document that was ordered to the one that is printed, from bytes to bytes. Nobody calls
 * it yet: the PDF worker takes all steps in one go (`arrangePages`).
 */
export class PdfComposer {
  readonly paperSizes = PAPER_SIZES
  readonly shrinkLayouts = SHRINK_LAYOUTS
  readonly getPaperDimensions = paperSize
  readonly getShrinkLayout = shrinkLayout

  /** The selected pages, counted from 0, in the order written. */
  parsePageRange(text?: string): number[] {
    return pagesOf(readPageRanges(text))
  }

  extractPages(pdf: Uint8Array, pageRange: string): Promise<Uint8Array> {
    return change(pdf, { pageRange })
  }

  duplicatePages(pdf: Uint8Array, copies: number): Promise<Uint8Array> {
    return change(pdf, { copies })
  }

  shrinkPages(pdf: Uint8Array, shrink: string, paper: string): Promise<Uint8Array> {
    return change(pdf, { shrink, paperSize: paper })
  }

  async mergePdfs(pdfs: Uint8Array[]): Promise<Uint8Array> {
    const merged = new PrintDocument()
    for (const pdf of pdfs) {
      const source = await openPdf(pdf)
      appendPages(merged, merged.open(source), source.getPageIndices())
    }
    return merged.save()
  }

  async composeFinalPdf(
    pdf: Uint8Array,
    cover?: Uint8Array | null,
    pageRange = '',
    shrink = '0',
    paper = 'A4',
    copies = 1,
  ): Promise<Uint8Array> {
    const content = await change(pdf, { pageRange, shrink, paperSize: paper, copies })
    return cover ? this.mergePdfs([cover, content]) : content
  }
}

async function change(pdf: Uint8Array, order: PageOrder) {
  const arranged = await arrangePages(pdf, order)
  return arranged ? arranged.save() : pdf
}
