/*
 * Sorts archived entries into success, partial and failed by the states of their items, and fills
 * in missing stats. It changes the given records in place and leaves writing them to the caller,
 * who learns from the result whether that is needed.
 */
import type { OrderItem, TaskStats } from '../../../shared/records/print-task'
import {
  type ArchiveEntry,
  RECORD_TYPES,
  type RecordsData,
} from '../../../shared/records/queue-data'

type CountItems = (task: { items?: OrderItem[] }) => TaskStats

/** Moves each entry to the list that its items call for. Tells whether the file has to be written anew. */
export function migrateRecords(records: RecordsData, countItems: CountItems): boolean {
  records.partial ??= []
  let changed = false
  const move = (entry: ArchiveEntry, to: 'success' | 'partial') => {
    entry.status = to === 'success' ? 'completed' : 'partial_completed'
    records[to].push(entry)
    changed = true
    // False makes the surrounding filter drop the entry from its old list.
    return false
  }
  records.success = records.success.filter((entry) => {
    if (!holds(entry, 'failed')) return true
    entry.stats = countItems(entry)
    return move(entry, 'partial')
  })
  records.failed = records.failed.filter((entry) => {
    if (!Array.isArray(entry.items)) return true
    entry.stats = countItems(entry)
    // The length is checked because "every" is true for an empty list, which would turn a failed
    // task without items into a success.
    if (entry.items.length && entry.items.every((item) => item.status === 'completed')) {
      return move(entry, 'success')
    }
    return holds(entry, 'completed') && holds(entry, 'failed') ? move(entry, 'partial') : true
  })
  for (const entry of RECORD_TYPES.flatMap((type) => records[type])) {
    if (!entry.items || entry.stats) continue
    entry.stats = countItems(entry)
    changed = true
  }
  return changed
}

const holds = ({ items }: ArchiveEntry, status: OrderItem['status']) =>
  Array.isArray(items) && items.some((item) => item.status === status)
