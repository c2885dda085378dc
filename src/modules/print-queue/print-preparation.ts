import fs from 'node:fs'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn, stringifyArg } from '../log-helpers'
import { getPdfWorkerHost } from '../pdf-worker/host'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { mapWithConcurrency } from './bounded-concurrency'
import { FILE_PROCESS_CONCURRENCY } from './file-process'
import { mergeObstacle } from './merge-obstacle'
import { newTemporaryPdf } from './temporary-pdf'
import type { TaskPrintJob, ValidPrintItem } from './types'

/** Most programs on Windows open nothing beyond it, and the one that prints is one of them. */
const LONGEST_PATH = 259

type PageStep = 'ended' | 'worker ended'

export type MergeDecision =
  | { success: true; mergedPath: string }
  /** `mergedPath`: a merge that failed may have left that file */
  | { success: false; mergedPath?: string; error: string }

/** From checked files to the documents that go to the printer. */
export const printPreparation = {
  /** Gives each item the pages that were ordered. Never fails. */
  async _applyPageRangeAndShrink(
    this: Handler,
    validItems: ValidPrintItem[],
    processedPdfFiles: string[],
  ): Promise<void> {
    const steps = await mapWithConcurrency(validItems, FILE_PROCESS_CONCURRENCY, (item) =>
      this._applyOnePageRangeAndShrink(item, processedPdfFiles),
    )
    // One bad file ends the worker for all. One by one, it spoils no other's second try.
    for (const [index, item] of validItems.entries()) {
      if (steps[index] === 'worker ended') {
        await this._applyOnePageRangeAndShrink(item, processedPdfFiles)
      }
    }
  },

  /** An item whose pages cannot be picked prints whole. */
  async _applyOnePageRangeAndShrink(
    this: Handler,
    item: ValidPrintItem,
    processedPdfFiles: string[],
  ): Promise<PageStep> {
    const { orderItem, filePath, copies } = item
    const pageRange = String(orderItem.page_range || '')
    const shrink = String(orderItem.shrink || '0')
    const isSeveralUp = shrink !== '0'
    // The copy that comes of nothing to do has a shorter path.
    const isReadable = filePath.length <= LONGEST_PATH
    if (!pageRange && !isSeveralUp && isReadable) return 'ended'
    try {
      const id = orderItem.order_item_id
      const output = newTemporaryPdf('processed-pdfs', 'processed', id)
      processedPdfFiles.push(output)
      const paper = orderItem.paper_size || 'A4'
      const pageCount = await getPdfWorkerHost().processPdf(
        filePath,
        output,
        pageRange,
        shrink,
        paper,
        copies,
      )
      if (pageCount === 0) throw new Error(`页码范围 ${pageRange} 不含任何页面`)
      item.filePath = output
      item.isProcessed = true
      // They are in the file now.
      if (isSeveralUp) item.copies = 1
      if (pageCount) {
        item.pageCount = pageCount
        orderItem.page_total = pageCount
      }
      return 'ended'
    } catch (error) {
      const text = `[AutoPrintQueueHandlerV2] 订单项 ${orderItem.order_item_id} 页面处理失败:`
      logError(LOG_ACTIONS.TASK_EXEC_ERROR, text, error)
      return stringifyArg(error).startsWith('pdf worker 退出') ? 'worker ended' : 'ended'
    }
  },

  /** The print list: the pickup-code page first, unless it is printed already or cannot be read. */
  async _buildPrintJobs(
    this: Handler,
    task: PrintTask,
    validItems: ValidPrintItem[],
    needsCover: boolean,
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
    const cover = needsCover && (await findCover(this, task))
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
    const files = printJobs.map(({ filePath, copies }) => ({ filePath, copies }))
    return { ...(await this._mergePdfFiles(files, mergedPath)), mergedPath }
  },
}

async function findCover(handler: Handler, task: PrintTask): Promise<string | null> {
  const file = task.pickup_code_local_path
  if (file) {
    const page: OrderItem = { order_item_id: 'pickup_code', print_url: file }
    const { validItems } = await handler._validatePrintFiles([page])
    if (validItems[0]?.pageCount) return validItems[0].filePath
  }
  const found = file && fs.existsSync(file) ? '文件无法读取' : '文件不存在'
  const text = `任务 ${task.id} 取件码页不可用，跳过: ${file || '无本地路径'} (${task.cover_pdf_url || '无封面地址'})，${found}`
  logWarn(LOG_ACTIONS.TASK_EXEC_WARN, `[AutoPrintQueueHandlerV2] ${text}`)
  return null
}
