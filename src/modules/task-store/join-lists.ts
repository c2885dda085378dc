import type { PrintTask } from '../../shared/records/print-task'
import type { RecordsData } from '../../shared/records/queue-data'

/** What came since waits behind what was there before. */
export function joinQueues(stored: PrintTask[], since: PrintTask[]): PrintTask[] {
  return [...missingIn(since, stored), ...since]
}

/** Records stand newest first. */
export function joinRecords(stored: RecordsData, since: RecordsData): RecordsData {
  return {
    success: [...since.success, ...missingIn(since.success, stored.success)],
    partial: [...since.partial, ...missingIn(since.partial, stored.partial)],
    failed: [...since.failed, ...missingIn(since.failed, stored.failed)],
    lastUpdated: since.lastUpdated,
  }
}

function missingIn<Entry extends { id: string }>(present: Entry[], others: Entry[]) {
  const ids = new Set(present.map((entry) => entry.id))
  return others.filter((entry) => !ids.has(entry.id))
}
