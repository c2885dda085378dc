/*
 * Puts failed tasks back into the queue, either on a timer or when a printer has recovered. Both
 * ways first bring store and files into agreement, drop outdated counts, choose records from the
 * failed list and hand them to one common function, which checks each record again, counts the
 * return and starts the printer queues. The methods run with the handler as "this" and share its
 * interval, its timer and the map of returns per task id. That map is what makes the limit hold
 * across both ways.
 */
import { setLongInterval } from '../../../shared/long-interval'
import { leastAgeOf } from '../../../shared/recent'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import type { ArchiveEntry } from '../../../shared/records/queue-data'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { PRINT_RETENTION_MS } from '../../task-store/record-limits'
import { isSpent, isTouched } from '../../task-store/task-states'
import type { UnifiedQueueManager } from '../../unified-queue-manager'
import { printerOf } from '../queue-ops'
import { returnToQueue } from './return-to-queue'

const HOUR_MS = 60 * 60 * 1000
const DEFAULT_HOURS = 2
/** A task comes back so often without the operator, by the clock and by recoveries together. */
const MAX_AUTO_RETRIES = 3

/** Failed tasks come back: by the clock, and when their printer has recovered. */
export const failedRetry = {
  enableFailedRetry(this: Handler, hours: number): void {
    this.failedRetryEnabled = true
    // An unusable number leaves the interval as it was: after 5 hours, enabling with 0 keeps 5.
    if (isInterval(hours)) this.failedRetryInterval = hours * HOUR_MS
    this._initFailedRetry()
  },

  pauseFailedRetry(this: Handler): void {
    // The interval is not touched, so the status still shows it during the pause.
    this.failedRetryEnabled = false
    this.stopFailedRetry()
  },

  /** Nobody calls it yet. */
  configFailedRetry(this: Handler, hours: number): void {
    this.failedRetryInterval = (isInterval(hours) ? hours : DEFAULT_HOURS) * HOUR_MS
    this._initFailedRetry()
  },

  getFailedRetryStatus(this: Handler): { enabled: boolean; intervalHours: number } {
    return {
      enabled: this.failedRetryEnabled,
      intervalHours: this.failedRetryInterval / HOUR_MS,
    }
  },

  /** Now, instead of when the time has come. */
  async retryAllFailedTasks(this: Handler): Promise<{ success: boolean; message?: string }> {
    if (!this.failedRetryEnabled) return { success: false, message: '未开启' }
    await this._scanAndRetryFailed()
    return { success: true }
  },

  stopFailedRetry(this: Handler): void {
    clearInterval(this.failedRetryTimer ?? undefined)
    this.failedRetryTimer = null
  },

  _initFailedRetry(this: Handler): void {
    // The old timer goes first, so that enabling twice does not leave two running. The wait also
    // starts over with each call.
    this.stopFailedRetry()
    if (!this.failedRetryEnabled) return
    const scan = () => void this._scanAndRetryFailed().catch(() => {})
    this.failedRetryTimer = setLongInterval(scan, this.failedRetryInterval)
    const { intervalHours } = this.getFailedRetryStatus()
    console.log(`[AutoPrintQueueHandlerV2] Failed tasks are retried every ${intervalHours} h`)
  },

  async _scanAndRetryFailed(this: Handler): Promise<void> {
    const store = this.queueManager
    if (!store) return
    try {
      await agreeWithFiles(store)
      const failed = store.getRecords().failed
      // Only failed records keep their count here. A task that came back and still waits in the
      // queue is forgotten, and starts again at 1 if it fails later.
      keepCounts(this, new Set(failed.map(({ id }) => id)))
      // A watched printer gets its tasks back through its recovery instead. A record is passed
      // over when all its items are spent; one item that is not spent is enough to make it due,
      // and so is having no items at all.
      const due = failed.filter((record) => {
        const printerName = record.target_printer || record.targetPrinter
        const isWatched = printerName && this._isAbnormalMonitorActive(printerName)
        return !isWatched && !(record.items?.length && record.items.every(isSpent))
      })
      await requeue(this, store, due, {})
    } catch (error) {
      logError(LOG_ACTIONS.RETRY_ERROR, '[AutoPrintQueueHandlerV2] 失败重试出错:', error)
    }
  },

  /** Only tasks of which nothing has reached the printer. Gives the number of those that wait again. */
  async _reviveFailedTasksForPrinter(
    this: Handler,
    printerName: string,
    reason = 'monitor_restore',
  ): Promise<number> {
    const store = this.queueManager
    if (!store || !printerName) return 0
    try {
      await agreeWithFiles(store)
      const { failed } = store.getRecords()
      // Unlike the scan, this also keeps the counts of waiting tasks, so one recovery after
      // another does not reset them.
      keepCounts(this, new Set([...failed, ...store.queue].map(({ id }) => id)))
      const own = this._findRevivable(printerName)
      const revived_at = new Date().toISOString()
      const count = await requeue(this, store, own, { revived_by: reason, revived_at })
      if (count) console.log('[AutoPrintQueueHandlerV2]', printerName, reason, count, 'revived')
      return count
    } catch (error) {
      const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"恢复后自动复活失败任务出错:`
      logError(LOG_ACTIONS.RETRY_ERROR, text, error)
      return 0
    }
  },

  /** The records that the recovery of their printers brings back, or of this one alone. */
  _findRevivable(this: Handler, printerName?: string): ArchiveEntry[] {
    // Without a store there is nothing to revive, and the result is an empty list.
    const failed = this.queueManager?.getRecords().failed ?? []
    return failed.filter(
      (record) =>
        (printerName === undefined || printerOf(record) === printerName) &&
        this._isRevivablePrinterFailure(record) &&
        // Later its files are gone, too.
        leastAgeOf(Date.parse(record.archivedAt)) < PRINT_RETENTION_MS &&
        mayReturn(this, record),
    )
  },

  // A task that the store still holds under this id must not be queued a second time.
  _shouldSkipRetry(this: Handler, taskId: string): boolean {
    return this.queueManager?.getTask(taskId) !== undefined
  },

  /** "printer_related" alone does not say that: it is also written when a job fails half-way. */
  _isRevivablePrinterFailure({ items = [] }: PrintTask): boolean {
    const failedForPrinter = ({ status, error_type }: OrderItem) =>
      status === 'failed' && error_type === 'printer_related'
    // One item that failed for the printer is required, and no item may be touched: a failed item
    // beside a completed one keeps the task out, as a new run could print the completed one twice.
    // Without items the answer is false.
    return items.some(failedForPrinter) && !items.some(isTouched)
  },
}

/**
 * NaN fails the first comparison, and infinity the second check.
 */
const isInterval = (hours: number) => hours > 0 && Number.isFinite(hours)

/** Others may have written the files. What is not on disk yet goes there first. */
async function agreeWithFiles(store: UnifiedQueueManager) {
  // Reloading first would replace changes in memory that have not been written yet.
  await store.flushAll()
  store.reloadFromFiles()
}

function keepCounts({ _autoRetryCounts: counts }: Handler, ids: Set<string>) {
  // Deleting the current key while walking through a Map does not upset the walk.
  for (const id of counts.keys()) if (!ids.has(id)) counts.delete(id)
}

/**
 * With a count of 2 a task may return once more, with 3 it may not. A replaced record stays,
 * because its reprint stands for it.
 */
const mayReturn = (handler: Handler, { id, isReplaced }: ArchiveEntry) =>
  !isReplaced &&
  (handler._autoRetryCounts.get(id) ?? 0) < MAX_AUTO_RETRIES &&
  !handler._shouldSkipRetry(id)

/** They wait behind the tasks that are queued already. */
async function requeue(
  handler: Handler,
  store: UnifiedQueueManager,
  records: ArchiveEntry[],
  changes: Partial<PrintTask>,
): Promise<number> {
  const counts = handler._autoRetryCounts
  const createdAt = new Date().toISOString()
  const returning = records.flatMap((record) => {
    // The scan has not asked this for its records, so the limit is enforced here for both ways.
    if (!mayReturn(handler, record)) return []
    const { id } = record
    const retryCount = (counts.get(id) ?? 0) + 1
    // Counted before anything is awaited, so a call that overlaps with this one already sees the
    // higher number.
    counts.set(id, retryCount)
    // The marks after the spread win over equal names in the changes.
    const marks = { ...changes, retryCount, isAutoRetry: true, createdAt }
    return [returnToQueue(store, id, 'failed', marks)]
  })
  await Promise.all(returning)
  // The queues are started without waiting for them. While the handler is paused the tasks just
  // stay queued.
  if (returning.length && !handler.isPaused) void handler.startAllPrinterQueues()
  return returning.length
}
