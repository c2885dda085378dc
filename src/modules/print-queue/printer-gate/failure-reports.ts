import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { RECORD_TYPES } from '../../../shared/records/queue-data'
import { LOG_ACTIONS } from '../../local-logger'
import { logError } from '../../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'

interface Failure {
  task: PrintTask
  /** those that failed with it */
  items: OrderItem[]
}

/** Tells page and cloud of archived tasks that failed, however long the cloud takes. Never fails. */
export async function reportFailures(
  handler: Handler,
  failures: Failure[],
  text: string,
): Promise<void> {
  for (const { task, items } of failures) {
    try {
      for (const item of items) {
        if (isBack(handler, task)) break
        handler.notifyOrderItemStatusChanged(task, item, 'item_failed')
        await handler.updateOrderItemStatusViaApi(item, task, 'failed', text)
      }
    } catch (error) {
      const line = `[AutoPrintQueueHandlerV2] 批量失败任务 ${task.id} 处理异常:`
      logError(LOG_ACTIONS.GATE_PROBE, line, error)
    }
  }
}

/** The order waits again, or has ended anew: what it came to since is told by others. */
function isBack(handler: Handler, { id, completedAt }: PrintTask) {
  if (handler.readQueueFile(false).queue.some((task) => task.id === id)) return true
  const records = handler.readRecordsFile()
  return RECORD_TYPES.some((type) =>
    records[type].some((entry) => entry.id === id && entry.completedAt !== completedAt),
  )
}
