import type { PrintTask } from '../../../shared/records/print-task'
import type { RecordType } from '../../../shared/records/queue-data'
import type { UnifiedQueueManager } from '../../unified-queue-manager'
import { logQueueFault } from '../queue-fault'

/**
 * Makes a record a waiting task again, at once; completes when that is on disk. What the disk refuses the
 * store writes later: the task is queued all the same, so only a refused move fails.
 */
export async function returnToQueue(
  store: UnifiedQueueManager,
  taskId: string,
  list: RecordType,
  changes: Partial<PrintTask>,
): Promise<void> {
  const moved = store.requeue(taskId, list, { ...changes, status: 'received' })
  const isQueued = store.getTask(taskId) !== undefined
  try {
    await moved
  } catch (error) {
    if (!isQueued) throw error
    logQueueFault(`任务 ${taskId} 已重新入队，写盘稍后重试:`, error)
  }
}
