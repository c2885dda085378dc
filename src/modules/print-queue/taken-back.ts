import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { PrintRun } from './print-run'
import type { TaskExecutionResult } from './types'

/**
 * The end of a run whose order was cancelled, or completed by hand, since its printer took it; null while it
 * is still wanted. To be asked after long waits: as a failed record it would come back, and print after all.
 */
export function endTakenBack({ queueManager }: Handler, run: PrintRun): TaskExecutionResult | null {
  if (!queueManager || queueManager.getTask(run.task.id)) return null
  console.log('[AutoPrintQueueHandlerV2] 任务已撤回，不再打印:', run.task.id)
  // It says nothing about the printer.
  return run.result({ success: false, needsRetry: true, taskRemoved: true })
}
