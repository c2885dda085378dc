import fs from 'node:fs'
import path from 'node:path'
import type { OrderItem } from '../../shared/records/print-task'
import { stringifyArg } from '../log-helpers'
import { checkInThread } from '../pdf-worker/check-in-thread'
import { getPdfWorkerHost } from '../pdf-worker/host'
import type { PdfValidateResult } from '../pdf-worker/protocol'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { type FileFault, fileFaults, pdfFault, reportFault, warnOfFile } from './file-fault'
import type { FileCheckError, ValidPrintItem } from './types'

const MEGABYTE = 2 ** 20
const MOST_MEGABYTES = 100
const IMAGES = new Set(['.jpg', '.jpeg', '.png'])

/** One customer's file: is it there, can it be printed, and how many pages has it? Never fails. */
export async function checkPrintFile(
  handler: Handler,
  orderItem: OrderItem,
  itemIndex: number,
): Promise<{ valid: ValidPrintItem } | { error: FileCheckError }> {
  const { print_url, file_url, file_path } = orderItem as OrderItem & { file_path?: string }
  const filePath = print_url || file_url || file_path || undefined
  const fail = (fault: FileFault) => reportFault(orderItem, itemIndex, filePath, fault)
  if (!filePath) return fail(fileFaults.noPath())
  try {
    if (!fs.existsSync(filePath)) return fail(fileFaults.notFound(filePath))
    const { size: fileSize } = await fs.promises.stat(filePath)
    if (!fileSize) return fail(fileFaults.empty(filePath))
    const megabytes = fileSize / MEGABYTE
    if (megabytes > MOST_MEGABYTES) return fail(fileFaults.tooLarge(megabytes.toFixed(2)))

    const copies = orderItem.copy_num || 1
    const item = { orderItem, itemIndex, copies, fileSize, status: 'valid' as const }
    const extension = path.extname(filePath).toLowerCase()
    if (IMAGES.has(extension)) {
      const photo = await handler._convertImageToPdf(filePath, orderItem)
      const file = photo.success ? photo.convertedPath : filePath
      return { valid: { ...item, filePath: file, pageCount: 1, isProcessed: photo.success } }
    }
    if (extension !== '.pdf') return fail(fileFaults.unsupported(filePath, extension))
    const result = await look(filePath, orderItem)
    if (!result.ok) return fail(pdfFault(filePath, result.errorCode, result.error))
    return { valid: { ...item, filePath, pageCount: result.pageCount } }
  } catch (error) {
    return fail(fileFaults.unexamined(stringifyArg(error)))
  }
}

/** A broken file must not reach a printer, also while there is no worker to find it out. */
async function look(filePath: string, orderItem: OrderItem): Promise<PdfValidateResult> {
  try {
    return await getPdfWorkerHost().validatePdf(filePath)
  } catch (error) {
    warnOfFile(orderItem, `worker 不可用，回退主进程预检: ${stringifyArg(error)}`)
    return checkInThread(filePath)
  }
}
