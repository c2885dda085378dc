import os from 'node:os'
import { photoPaper } from '../../../shared/pdf-composer/photo-paper'
import type { OrderItem } from '../../../shared/records/print-task'
import { mapWithConcurrency } from '../../base/bounded-concurrency'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError, stringifyArg } from '../../base/log-helpers'
import type { FileCopies } from '../../pdf-worker/protocol'
import { askPdfWorker } from '../../pdf-worker/second-try'
import { causeOf, type FailureCause } from '../../pdf-worker/worker-failure'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { FileCheckResult, ResolvedPrintParams } from '../types'
import { checkPrintFile } from './file-check'

/** How many files of a task are worked on at a time. */
export const FILE_PROCESS_CONCURRENCY = 3

type Failure = { success: false; error: string; failedOver?: FailureCause }

/** Looks into the customers' files and makes one document of several. No operation fails for a bad file. */
export const fileProcess = {
  /** Both lists of the answer keep the order of the items. */
  async _validatePrintFiles(this: Handler, items: OrderItem[]): Promise<FileCheckResult> {
    const outcomes = await mapWithConcurrency(items, FILE_PROCESS_CONCURRENCY, (item, index) =>
      this._validateOnePrintFile(item, index),
    )
    const validItems = outcomes.flatMap((outcome) => ('valid' in outcome ? outcome.valid : []))
    const errorItems = outcomes.flatMap((outcome) => ('error' in outcome ? outcome.error : []))
    const summary = {
      totalItems: items.length,
      validCount: validItems.length,
      errorCount: errorItems.length,
    }
    return { validItems, errorItems, summary }
  },

  _validateOnePrintFile(this: Handler, item: OrderItem, itemIndex: number) {
    return checkPrintFile(this, item, itemIndex)
  },

  async _convertImageToPdf(
    this: Handler,
    imagePath: string,
    orderItem: OrderItem,
  ): Promise<{ success: true; convertedPath: string } | Failure> {
    try {
      const convertedPath = await askPdfWorker((host) =>
        host.convertImageToPdf(imagePath, orderItem, os.tmpdir()),
      )
      return { success: true, convertedPath }
    } catch (error) {
      return fail('[图片转PDF] 转换失败:', error)
    }
  },

  /** Each file in its place and as often as its copies say; all of them, or none. */
  async _mergePdfFiles(
    this: Handler,
    files: FileCopies[],
    outputPath: string,
  ): Promise<{ success: true; mergedPath: string } | Failure> {
    try {
      await askPdfWorker((host) => host.mergePdfs(files, outputPath))
      return { success: true, mergedPath: outputPath }
    } catch (error) {
      return fail('[合并打印] 合并PDF失败:', error)
    }
  },

  /**
   * Reads an item for the printer; `resolvePrintParams` reads what the cloud has sent. Photos are always printed in
   * colour and on one side.
   */
  _resolvePrintParams(this: Handler, item: OrderItem): ResolvedPrintParams {
    const { method, color_type, print_way } = item
    if (method) {
      const paperSize = photoPaper(item)
      return { colorMode: 'color', duplexMode: 'simplex', ...(paperSize && { paperSize }) }
    }
    return {
      colorMode: color_type === 'cs' ? 'color' : 'monochrome',
      duplexMode: print_way === 'sm' ? 'duplex' : 'simplex',
    }
  },
}

function fail(text: string, error: unknown): Failure {
  logError(LOG_ACTIONS.FILE_PROCESS_ERROR, `[AutoPrintQueueHandlerV2] ${text}`, error)
  return { success: false, error: stringifyArg(error), failedOver: causeOf(error) }
}
