import { leastAgeOf } from '../../shared/recent'
import type { ArchiveEntry } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'
import { retentionOf } from '../task-store/record-limits'
import { removeRecords, removeTasks } from './store-access'

/** What an order that the store marked complete carries; entries of archived tasks have none of these. */
interface CreationTimes {
  createdAt?: string
  create_time?: string
  time?: string
  timestamp?: string
}

/**
 * Drops the records of orders that were created more than 24 hours ago. Records of printed tasks age by
 * the rules of `task-store/record-limits.ts`.
 */
export async function cleanupOldRecords(): Promise<void> {
  try {
    const expired = await removeRecords(isExpired, ['success', 'failed'])
    if (!expired.length) return
    console.log(`[DirectoryListener] ${expired.length} expired records dropped`)
    const ids = expired.flatMap(({ id }) => (id ? String(id) : []))
    if (ids.length) await removeArchivedTasksFromQueue(new Set(ids))
  } catch (error) {
    const text = '[DirectoryListener] 清理24小时打印记录失败:'
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, text, error)
  }
}

function isExpired(entry: ArchiveEntry & CreationTimes) {
  const time = entry.createdAt || entry.create_time || entry.time || entry.timestamp
  if (!time) return false
  return !(leastAgeOf(new Date(time).getTime()) <= retentionOf(entry))
}

/**
 * A finished task that is still queued was kept from printing by its record only, so it leaves with it.
 * Tells how many left.
 */
export async function removeArchivedTasksFromQueue(ids: Set<string>): Promise<number> {
  try {
    const left = await removeTasks(
      ({ id, status }) =>
        Boolean(id) && ids.has(String(id)) && status !== 'received' && status !== 'processing',
    )
    if (left.length) {
      console.log(`[DirectoryListener] ${left.length} finished tasks left with their records`)
    }
    return left.length
  } catch (error) {
    const text = '[DirectoryListener] 记录清理联动清理队列失败:'
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, text, error)
    return 0
  }
}
