import { arrangePages, isSeveralUp } from '../../../shared/pdf-composer/arrange'
import { openPdf } from '../../../shared/pdf-composer/open-pdf'
import { readNewFile } from '../../base/held-file'
import type { PdfTasks } from '../protocol'
import { writeResult } from './write-result'

/**
 * Writes the pages that were ordered of one document, with all that is on them, and tells how many pages that
 * gives. Copies are in it only when they share sheets; otherwise the printer makes them.
 */
export async function processFile(task: PdfTasks['process']): Promise<number> {
  const { inputPath, outputPath, pageRange, shrink, paperSize, copies } = task
  const pdf = await readNewFile(inputPath)
  const arranged = await arrangePages(pdf, {
    pageRange,
    shrink,
    paperSize,
    copies: isSeveralUp(shrink) ? copies : 1,
    isForPrinter: true,
  })
  await writeResult(outputPath, arranged ? await arranged.save() : pdf)
  return arranged?.pageCount ?? (await openPdf(pdf)).getPageCount()
}
