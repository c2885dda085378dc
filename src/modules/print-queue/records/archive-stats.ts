import {
  type OrderItem,
  PRINTER_TYPE,
  type PrintTask,
  type PrintTaskStatus,
  type TaskStats,
} from '../../../shared/records/print-task'
import {
  type ArchiveEntry,
  RECORD_TYPES,
  type RecordsData,
  type RecordType,
} from '../../../shared/records/queue-data'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError, logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { limitRecords } from '../../task-store/record-limits'

const MAX_ERROR_LENGTH = 100

/** How a task that has ended leaves the queue and becomes a record. */
export const archiveStats = {
  /** A task with an item that was never printed is partly complete, not failed. */
  determineTaskStatus(
    items: OrderItem[] | undefined,
  ): Extract<PrintTaskStatus, 'completed' | 'partial_completed' | 'failed'> {
    if (!Array.isArray(items) || !items.length) return 'failed'
    if (items.every((item) => item.status === 'completed')) return 'completed'
    return items.every((item) => item.status === 'failed') ? 'failed' : 'partial_completed'
  },

  calculateTaskStats(task: { items?: OrderItem[] }): TaskStats {
    const items = Array.isArray(task.items) ? task.items : []
    const count = (...states: OrderItem['status'][]) =>
      items.filter(({ status }) => states.includes(status)).length
    const completedItems = count('completed')
    return {
      totalItems: items.length,
      completedItems,
      failedItems: count('failed'),
      pendingItems: count('received', 'processing'),
      successRate: items.length ? completedItems / items.length : 0,
    }
  },

  getErrorSummary(task: { items?: OrderItem[] }): string | null {
    const failed = task.items?.find((item) => item.status === 'failed')
    if (!failed) return null
    const text = failed.error_message || '未知错误'
    return text.length > MAX_ERROR_LENGTH ? `${text.slice(0, MAX_ERROR_LENGTH)}...` : text
  },

  /**
   * What a record may not carry: the time of the order's creation, by which `auto-print/record-ageing.ts` would drop it
   * early, and marks of a run, which would hold for the next one when the order comes back.
   */
  _buildArchiveEntry(
    this: AutoPrintQueueHandlerV2,
    task: PrintTask,
    recordType: RecordType,
  ): ArchiveEntry {
    const stats = this.calculateTaskStats(task)
    const isPhoto = task.printer_type === PRINTER_TYPE.PHOTO
    return {
      id: task.id,
      order_id: task.order_id,
      order_sn: task.order_sn || null,
      archivedAt: new Date().toISOString(),
      completedAt: task.completedAt ?? null,
      add_time: task.add_time ?? null,
      items: task.items ?? [],
      stats,
      totalItems: stats.totalItems,
      printedItems: stats.completedItems,
      failedItems: stats.failedItems,
      successRate: stats.successRate,
      errorSummary: recordType === 'success' ? null : this.getErrorSummary(task),
      targetPrinter: task.target_printer || task.targetPrinter || null,
      target_printer_alias: task.target_printer_alias ?? '',
      printer_type: task.printer_type || PRINTER_TYPE.DOCUMENT,
      memberName: task.member_name || null,
      is_reprint: task.is_reprint === true,
      pickup_code_url: isPhoto ? '' : task.pickup_code_url || task.cover_pdf_url || '',
      pickup_code_local_path: isPhoto ? '' : task.pickup_code_local_path || '',
      pickup_code_printed: task.pickup_code_printed === true,
      // Tells the parts of one order apart that went to different printers.
      ...(task.group_id != null && { group_id: task.group_id }),
      // By which the customer asks for it when it prints again.
      ...(task.pickup_code && !isPhoto && { pickup_code: task.pickup_code }),
      ...(task.pushed_at && { pushed_at: task.pushed_at }),
      ...(task.manual_retry_count != null && { manual_retry_count: task.manual_retry_count }),
    }
  },

  /** Ages and caps all records, in place. */
  cleanupRecords(this: AutoPrintQueueHandlerV2, records: RecordsData): RecordsData {
    limitRecords(records, this.recordsConfig)
    return records
  },

  /** Tells whether the record is on disk. When it is not, the store goes on trying. */
  async archiveTaskToRecords(
    this: AutoPrintQueueHandlerV2,
    task: PrintTask,
    recordType: RecordType,
  ): Promise<boolean> {
    try {
      const list = RECORD_TYPES.includes(recordType) ? recordType : 'failed'
      const entry = this._buildArchiveEntry(task, list)
      const archived =
        this.queueManager?.archive(entry, list) ?? archiveIntoFiles(this, entry, list)
      void this._reportCourier.tellAfter(archived, entry.id)
      await archived
      return true
    } catch (error) {
      logError(LOG_ACTIONS.ARCHIVE_ERROR, '[AutoPrintQueueHandlerV2] 归档任务失败:', error)
      return false
    }
  },

  /** Only a handler without a task store needs this. What fails here is repaired when the next one starts. */
  async _removeArchivedTaskFromQueueFile(
    this: AutoPrintQueueHandlerV2,
    taskId: string,
  ): Promise<void> {
    let release: (() => void) | undefined
    try {
      release = await this._queueMutex.acquire()
      const data = this.readQueueFile(false)
      const index = data.queue.findIndex((task) => task.id === taskId)
      if (index < 0) return
      data.queue.splice(index, 1)
      data.lastUpdated = new Date().toISOString()
      await this.writeQueueFile(data)
    } catch (error) {
      const text = `归档后出队收尾失败（任务 ${taskId}，一致性自检将兜底清理）:`
      logWarn(LOG_ACTIONS.ARCHIVE_WARN, `[AutoPrintQueueHandlerV2] ${text}`, error)
    } finally {
      release?.()
    }
  },
}

/**
 * Writes the record first and clears the queue second: a stop in between leaves the task in both, never in
 * none. Not for holders of the queue's mutex.
 */
async function archiveIntoFiles(
  handler: AutoPrintQueueHandlerV2,
  entry: ArchiveEntry,
  list: RecordType,
) {
  const records = handler.readRecordsFile()
  for (const type of RECORD_TYPES) records[type] = records[type].filter(({ id }) => id !== entry.id)
  records[list].unshift(entry)
  handler.cleanupRecords(records)
  records.lastUpdated = new Date().toISOString()
  await handler.writeRecordsFile(records)
  handler._safeSend('print-records-updated', records)
  await handler._removeArchivedTaskFromQueueFile(entry.id)
}
