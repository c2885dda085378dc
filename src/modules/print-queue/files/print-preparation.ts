import fs from 'node:fs'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { mapWithConcurrency } from '../../base/bounded-concurrency'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError, logWarn, stringifyArg } from '../../base/log-helpers'
import { askPdfWorker } from '../../pdf-worker/second-try'
import { isFilesFault } from '../../pdf-worker/worker-failure'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { itemsOf } from '../item-states'
import type { FileCheckError, TaskPrintJob, ValidPrintItem } from '../types'
import { type FileFault, fileFaults, pdfFault, reportFault } from './file-fault'
import { FILE_PROCESS_CONCURRENCY } from './file-process'
import { isImage, mergeObstacle, settingsOf } from './merge-obstacle'
import { newTemporaryPdf } from './temporary-pdf'

/** Most programs on Windows open nothing beyond it, and the one that prints is one of them. */
const LONGEST_PATH = 259

export type MergeDecision =
  | { success: true; mergedPath: string }
  /** `mergedPath`: a merge that failed may have left that file */
  | { success: false; mergedPath?: string; error: string }

/** From checked files to the documents that go to the printer. */
export const printPreparation = {
  /** Gives each item the pages that were ordered, and tells of those that have none to print. Never fails. */
  async _applyPageRangeAndShrink(
    this: Handler,
    validItems: ValidPrintItem[],
    processedPdfFiles: string[],
  ): Promise<FileCheckError[]> {
    const faults = await mapWithConcurrency(validItems, FILE_PROCESS_CONCURRENCY, (item) =>
      this._applyOnePageRangeAndShrink(item, processedPdfFiles),
    )
    return faults.flatMap((fault) => fault ?? [])
  },

  /**
   * An item prints whole when its pages cannot be picked for want of a worker or of room on the disk. It must not
   * print when a part of it would be missing, nor when the document or the order is to blame: more would come out than
   * was paid for. A mark of the viewer is no reason to fail: what is wanted whole then prints as it came.
   */
  async _applyOnePageRangeAndShrink(
    this: Handler,
    item: ValidPrintItem,
    processedPdfFiles: string[],
  ): Promise<FileCheckError | undefined> {
    const { orderItem, itemIndex, filePath, copies } = item
    const pageRange = String(orderItem.page_range || '')
    const shrink = String(orderItem.shrink || '0')
    const isSeveralUp = shrink !== '0'
    // The copy that comes of nothing to do has a shorter path.
    const canStay = !pageRange && !isSeveralUp && filePath.length <= LONGEST_PATH
    if ((canStay && !item.flaw) || isImage(filePath)) return undefined
    const fail = (fault: FileFault) => reportFault(orderItem, itemIndex, filePath, fault).error
    try {
      const id = orderItem.order_item_id
      const output = newTemporaryPdf('processed-pdfs', 'processed', id)
      processedPdfFiles.push(output)
      const { paperSize: paper } = settingsOf(this, item)
      const pageCount = await askPdfWorker((worker) =>
        worker.processPdf(filePath, output, pageRange, shrink, paper, copies),
      )
      if (pageCount === 0) return fail(fileFaults.noPages(pageRange))
      item.filePath = output
      item.isProcessed = true
      // They are in the file now.
      if (isSeveralUp) item.copies = 1
      if (pageCount) {
        item.pageCount = pageCount
        orderItem.page_total = pageCount
      }
      return undefined
    } catch (error) {
      const text = `[AutoPrintQueueHandlerV2] 订单项 ${orderItem.order_item_id} 页面处理失败:`
      logError(LOG_ACTIONS.TASK_EXEC_ERROR, text, error)
      if (canStay && item.flaw === 'marked') return undefined
      const reason = stringifyArg(error)
      if (isFilesFault(error)) return fail(pdfFault(filePath, 'file_corrupted', reason))
      return item.flaw === 'incomplete' ? fail(fileFaults.unexamined(reason)) : undefined
    }
  },

  /** The print list: the pickup-code page first, unless it is printed already or cannot be read. */
  async _buildPrintJobs(
    this: Handler,
    task: PrintTask,
    validItems: ValidPrintItem[],
    needsCover: boolean,
    temporaryFiles: string[],
  ): Promise<TaskPrintJob[]> {
    const jobs = validItems.map(
      ({ orderItem, itemIndex, filePath, copies, pageCount }): TaskPrintJob => ({
        type: 'order_item',
        filePath,
        copies,
        pageCount,
        orderItem,
        itemIndex,
        paperSize: orderItem.paper_size || 'A4',
      }),
    )
    const cover = needsCover && (await findCover(this, task, temporaryFiles))
    if (!cover) return jobs
    return [{ type: 'pickup_code', filePath: cover, copies: 1, pageCount: 1 }, ...jobs]
  },

  /** One document for the whole task, where that prints the same. */
  async _decideMergeStrategy(
    this: Handler,
    task: PrintTask,
    printJobs: TaskPrintJob[],
    hasPickupCode: boolean,
  ): Promise<MergeDecision> {
    const obstacle = mergeObstacle(this, printJobs, hasPickupCode)
    if (obstacle) return { success: false, error: obstacle }
    const mergedPath = newTemporaryPdf('merged-prints', 'merged', task.order_id)
    // The cover is as large as the cloud made it, and lies on the paper of the others.
    const [paperSize] = itemsOf(printJobs).map(
      (orderItem) => settingsOf(this, { orderItem }).paperSize,
    )
    const files = printJobs.map(({ filePath, copies }) => ({ filePath, copies, paperSize }))
    return { ...(await this._mergePdfFiles(files, mergedPath)), mergedPath }
  },
}

async function findCover(
  handler: Handler,
  task: PrintTask,
  temporaryFiles: string[],
): Promise<string | null> {
  const file = task.pickup_code_local_path
  if (file) {
    const page: OrderItem = { order_item_id: 'pickup_code', print_url: file }
    const { validItems } = await handler._validatePrintFiles([page])
    const [cover] = validItems
    if (cover?.pageCount) {
      // One that is cut off is better than none.
      await handler._applyOnePageRangeAndShrink(cover, temporaryFiles)
      return cover.filePath
    }
  }
  const found = file && fs.existsSync(file) ? '文件无法读取' : '文件不存在'
  const text = `任务 ${task.id} 取件码页不可用，跳过: ${file || '无本地路径'} (${task.cover_pdf_url || '无封面地址'})，${found}`
  logWarn(LOG_ACTIONS.TASK_EXEC_WARN, `[AutoPrintQueueHandlerV2] ${text}`)
  return null
}
