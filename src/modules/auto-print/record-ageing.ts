import type { PrintTask } from '../../shared/records/print-task'
import type { ArchiveEntry } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../log-actions'
import { logError } from '../log-helpers'
import { PRINT_RETENTION_MS } from '../unified-queue-manager'
import { readQueueData, readRecordsData, writeQueueData, writeRecordsData } from './store-access'

/** What an order that the store marked complete carries; entries of archived tasks have none of these. */
interface CreationTimes {
  createdAt?: string
  create_time?: string
  time?: string
  timestamp?: string
}

/** Drops the records of orders that were created more than 24 hours ago. */
export async function cleanupOldRecords(): Promise<void> {
  try {
    const records = readRecordsData()
    if (!records) return
    const now = Date.now()
    const aged = [...(records.success ?? []), ...(records.failed ?? [])]
    const expired = new Set(aged.filter((entry) => isExpired(entry, now)))
    if (!expired.size) return
    const success = records.success?.filter((entry) => !expired.has(entry))
    const failed = records.failed?.filter((entry) => !expired.has(entry))
    await writeRecordsData({ ...records, success, failed })
    console.log(`[DirectoryListener] ${expired.size} expired records dropped`)
    const ids = [...expired].flatMap(({ id }) => (id ? String(id) : []))
    if (ids.length) await removeArchivedTasksFromQueue(new Set(ids))
  } catch (error) {
    const text = '[DirectoryListener] 清理24小时打印记录失败:'
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, text, error)
  }
}

function isExpired(entry: ArchiveEntry & CreationTimes, now: number) {
  const time = entry.createdAt || entry.create_time || entry.time || entry.timestamp
  if (!time) return false
  const age = now - new Date(time).getTime()
  return !(age <= PRINT_RETENTION_MS)
}

/**
 * A finished task that is still queued was kept from printing by its record only, so it leaves with it.
 * Tells how many left.
 */
export async function removeArchivedTasksFromQueue(ids: Set<string>): Promise<number> {
  try {
    const { queue } = readQueueData() ?? {}
    if (!Array.isArray(queue)) return 0
    const isLeftover = ({ id, status }: PrintTask) =>
      id && ids.has(String(id)) && status !== 'received' && status !== 'processing'
    const remaining = queue.filter((task) => !isLeftover(task))
    const dropped = queue.length - remaining.length
    if (!dropped) return 0
    await writeQueueData({ queue: remaining, lastUpdated: new Date().toISOString() })
    console.log(`[DirectoryListener] ${dropped} finished tasks left the queue with their records`)
    return dropped
  } catch (error) {
    const text = '[DirectoryListener] 记录清理联动清理队列失败:'
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, text, error)
    return 0
  }
}
