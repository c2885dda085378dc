import fs from 'node:fs'
import { t } from '../../shared/messages'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { getLocalLogger, LOG_ACTIONS } from '../local-logger'
import { logWarn } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { UnifiedQueueManager } from '../unified-queue-manager'
import type { PurgeResult } from './types'

/** No run prints an item that has failed so often. */
const RETRY_LIMIT = 3

/** Tasks that waited for so long that their downloaded files were cleaned away. */
export const missingFiles = {
  /**
   * Ends what can never be printed, once the cloud knows of it. All tasks at once: without a network each of
   * them takes its time.
   */
  async purgeMissingFileTasks(this: Handler): Promise<PurgeResult> {
    const store = this.queueManager
    const waiting = (store?.getQueue() ?? []).filter(
      ({ id, status }) =>
        (status === 'received' || status === 'queuing') && !this._isTaskBeingExecuted(id),
    )
    const ends = store ? await Promise.all(waiting.map((task) => purge(this, store, task))) : []
    const count = (end: keyof PurgeResult) => ends.filter((each) => each === end).length
    const purged = count('purged')
    const kept = count('kept')
    const reportFailed = count('reportFailed')
    if (purged || reportFailed) {
      getLocalLogger().info(LOG_ACTIONS.TASK_PURGED_MISSING_FILE, {
        purged_count: purged,
        kept_count: kept,
        report_failed_count: reportFailed,
        detail: `启动自检清理文件缺失任务：移除 ${purged} 个，保留 ${kept} 个，上报失败 ${reportFailed} 个`,
      })
    }
    return { purged, kept, reportFailed }
  },
}

/** Undefined: nothing of the task waits. */
async function purge(
  handler: Handler,
  store: UnifiedQueueManager,
  task: PrintTask,
): Promise<keyof PurgeResult | undefined> {
  if (!pendingItems(task).length) return undefined
  const missing = findMissing(task)
  if (!missing.length) return 'kept'
  if (!(await reportAll(handler, task, missing))) return 'reportFailed'

  // The reports can take minutes: the task may print by now, or have come again with new files.
  const current = store.getTask(task.id)
  if (!current || handler._isTaskBeingExecuted(task.id)) return 'kept'
  const gone = findMissing(current)
  if (!gone.length) return 'kept'
  if (gone.length === pendingItems(current).length) {
    // The store goes on trying to write what the disk refuses.
    await store.removeTask(task.id, { skipAbandon: true }).catch(() => {})
    return store.getTask(task.id) ? 'kept' : 'purged'
  }
  const print_completed_time = new Date().toISOString()
  const end = { status: 'failed', error_type: 'order_related', print_completed_time } as const
  const written = store.changeQueue(() => {
    for (const { item, message } of gone) {
      Object.assign(item, end, { error_message: message, retry_count: RETRY_LIMIT })
    }
  })
  for (const { item } of gone) handler.notifyOrderItemStatusChanged(current, item, 'item_failed')
  await written.catch(() => {})
  return 'kept'
}

const pendingItems = ({ items = [] }: PrintTask) =>
  items.filter(({ status }) => status !== 'completed')

interface MissingItem {
  item: OrderItem
  message: string
}

function findMissing(task: PrintTask): MissingItem[] {
  return pendingItems(task).flatMap((item) => {
    const { print_url, file_url, file_path } = item as OrderItem & { file_path?: string }
    const path = print_url || file_url || file_path
    if (!path) return { item, message: t('main.terr.fileMissingShort') }
    return fs.existsSync(path) ? [] : { item, message: t('main.terr.fileMissing', { path }) }
  })
}

/** Tells whether the cloud has taken all of them. */
async function reportAll(handler: Handler, task: PrintTask, missing: MissingItem[]) {
  let isDelivered = true
  for (const { item, message } of missing) {
    // A copy: a report dates its item, and this one has not ended yet.
    const reply = await handler.updateOrderItemStatusViaApi({ ...item }, task, 'failed', message)
    if (reply) continue
    isDelivered = false
    const [text, kept] = [
      '[AutoPrintQueueHandlerV2] [启动自检] 订单项',
      '失败上报未成功，任务保留:',
    ]
    logWarn(LOG_ACTIONS.NOTIFY_WARN, text, item.order_item_id, kept, task.id)
  }
  return isDelivered
}
