import type { OrderItem } from '../../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { ValidPrintItem } from '../types'
import { type FileFault, fileFaults } from './file-fault'
import { UnprintablePage } from './html-to-pdf'
import { findPictureFault } from './picture-check'
import { showOnPage } from './picture-in-browser'

/** What prints of a picture: a page, by the PDF worker or else by the browser. */
export async function pageOfPicture(
  handler: Handler,
  picture: string,
  orderItem: OrderItem,
): Promise<Pick<ValidPrintItem, 'filePath' | 'isProcessed'> | FileFault> {
  const fault = await findPictureFault(picture)
  if (fault) return fault
  const photo = await handler._convertImageToPdf(picture, orderItem)
  if (photo.success) return { filePath: photo.convertedPath, isProcessed: true }
  if (photo.failedOver === 'harmful') return fileFaults.badPicture(picture, photo.error)
  try {
    return { filePath: await showOnPage(handler, picture, orderItem), isProcessed: true }
  } catch (error) {
    if (error instanceof UnprintablePage) return fileFaults.badPicture(picture, error.message)
    // A full disk, say, of which the picture knows nothing.
    if ((error as NodeJS.ErrnoException).syscall) throw error
    if (photo.failedOver === 'refused') return fileFaults.badPicture(picture, '图片已损坏')
    // Neither of them could have a look at it.
    return { filePath: picture, isProcessed: false }
  }
}
