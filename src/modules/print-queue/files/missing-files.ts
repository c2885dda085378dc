import fs from 'node:fs'
import { t } from '../../../shared/messages'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { getLocalLogger, LOG_ACTIONS } from '../../base/local-logger'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { isSpent } from '../../task-store/task-states'
import type { UnifiedQueueManager } from '../../unified-queue-manager'
import { failItem, spendItem } from '../item-states'
import type { PurgeResult } from '../types'

/** Tasks that waited for so long that their downloaded files were cleaned away. */
export const missingFiles = {
  /**
   * Ends what can never be printed. The start of the program waits for it, so it waits for the disk alone: the
   * cloud hears of it, and of all that an earlier run could not tell, in the background.
   */
  async purgeMissingFileTasks(this: Handler): Promise<PurgeResult> {
    const store = this.queueManager
    const waiting = (store?.getQueue() ?? []).filter(
      ({ id, status }) =>
        (status === 'received' || status === 'queuing') && !this._isTaskBeingExecuted(id),
    )
    const ends = store ? await Promise.all(waiting.map((task) => purge(this, store, task))) : []
    this._tellDueReports()
    const count = (end: 'purged' | 'kept') => ends.filter((each) => each === end).length
    const purged = count('purged')
    const kept = count('kept')
    if (purged) {
      getLocalLogger().info(LOG_ACTIONS.TASK_PURGED_MISSING_FILE, {
        purged_count: purged,
        kept_count: kept,
        report_failed_count: 0,
        detail: `启动自检清理文件缺失任务：移除 ${purged} 个，保留 ${kept} 个，上报失败 0 个`,
      })
    }
    // No task waits for its reports any more.
    return { purged, kept, reportFailed: 0 }
  },
}

/** Undefined: nothing of the task waits. What the disk refuses, the store writes later. */
async function purge(
  handler: Handler,
  store: UnifiedQueueManager,
  task: PrintTask,
): Promise<'purged' | 'kept' | undefined> {
  const pending = task.items?.filter((item) => !isSpent(item)) ?? []
  if (!pending.length) return undefined
  const missing = pending.filter((item) => failIfMissing(item))
  if (!missing.length) return 'kept'
  if (missing.length === pending.length) {
    // Gone for the shop. Should the order be sent again, it prints from new files.
    const entry = { ...handler._buildArchiveEntry(task, 'failed'), isRemoved: true }
    await store.archive(entry, 'failed').catch(() => {})
    return 'purged'
  }
  for (const item of missing) handler.notifyOrderItemStatusChanged(task, item, 'item_failed')
  await store.changeQueue(() => {}).catch(() => {})
  return 'kept'
}

/** For good: no run looks for its file once more. */
function failIfMissing(item: OrderItem): boolean {
  const { print_url, file_url, file_path } = item as OrderItem & { file_path?: string }
  const path = print_url || file_url || file_path
  if (path && fs.existsSync(path)) return false
  const message = path ? t('main.terr.fileMissing', { path }) : t('main.terr.fileMissingShort')
  failItem(item, message, 'order_related')
  spendItem(item)
  return true
}
