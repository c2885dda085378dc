import { notBuilt } from '../../shared/not-built'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { FileCheckError, PurgeResult, ReportBatchResult } from './types'

type WithItem = { orderItem?: OrderItem }

/** Reports many items of a task at once, and gives up tasks whose files are gone. */
export const errorReport = {
  _reportFileErrorsToBackend(
    this: Handler,
    ...args: [errors: FileCheckError[], task: PrintTask]
  ): Promise<ReportBatchResult> {
    return notBuilt('_reportFileErrorsToBackend', args)
  },
  _reportPrintErrorsBatch(
    this: Handler,
    ...args: [failed: WithItem[], task: PrintTask, errorMessage: string]
  ): Promise<ReportBatchResult> {
    return notBuilt('_reportPrintErrorsBatch', args)
  },
  _updateMergedItemsStatusBatch(
    this: Handler,
    ...args: [printed: WithItem[], task: PrintTask]
  ): Promise<ReportBatchResult> {
    return notBuilt('_updateMergedItemsStatusBatch', args)
  },
  purgeMissingFileTasks(this: Handler): Promise<PurgeResult> {
    return notBuilt('purgeMissingFileTasks')
  },
}
