import type { PrintTask } from '../../shared/records/print-task'
import type { ArchiveEntry, RecordsData } from '../../shared/records/queue-data'

export interface StoreStats {
  queue: { total: number; received: number; processing: number }
  records: { success: number; partial: number; failed: number }
  total: number
}

export interface StoreStatus {
  received: PrintTask[]
  completed: ArchiveEntry[]
  partialCompleted: ArchiveEntry[]
  failed: ArchiveEntry[]
  total: StoreStats
}

/** The counts of the print board. A task in another state counts in the totals only. */
export function countAll(
  queue: readonly PrintTask[],
  { success, partial, failed }: RecordsData,
): StoreStats {
  const records = { success: success.length, partial: partial.length, failed: failed.length }
  return {
    queue: {
      total: queue.length,
      received: queue.filter(isWaiting).length,
      processing: queue.filter(isPrinting).length,
    },
    records,
    total: queue.length + records.success + records.partial + records.failed,
  }
}

/** The lists of the print board, with the counts. */
export const listAll = (queue: readonly PrintTask[], records: RecordsData): StoreStatus => ({
  received: queue.filter((task) => isWaiting(task) || isPrinting(task)),
  completed: records.success,
  partialCompleted: records.partial,
  failed: records.failed,
  total: countAll(queue, records),
})

const isWaiting = ({ status }: PrintTask) => !status || status === 'received'
const isPrinting = ({ status }: PrintTask) => status === 'processing'
