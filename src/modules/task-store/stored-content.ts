import fs from 'node:fs'
import type { PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES, type RecordsData } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'

/** Keeps the bytes of a file that parses but holds something else than it should. */
export function keepOddFile(file: string) {
  const copy = `${file}.corrupt-${Date.now()}`
  report(`${file}: what has the wrong form is left out; the file as it was stays in ${copy}`)
  try {
    fs.copyFileSync(file, copy)
  } catch (error) {
    report(`${copy} was not written:`, error)
  }
}

export const report = (...words: unknown[]) =>
  logError(LOG_ACTIONS.QUEUE_IO_ERROR, '[UnifiedQueueManager]', ...words)

/** What a file gives to memory. */
interface StoredLists<Lists> {
  lists: Lists
  /** nothing had to be left out */
  whole: boolean
  /** the file need not be written anew */
  asStored: boolean
}

/** The stored queue; what is no list leaves the present one as it is. */
export function readQueue(value: unknown, present: PrintTask[]): StoredLists<PrintTask[]> {
  const { entries, whole } = usableEntries(membersOf(value).queue, present)
  const renamed = renamePending(entries)
  const renamedItems = renamePending(entries.flatMap((task) => task.items ?? []))
  return { lists: entries, whole, asStored: whole && !renamed && !renamedItems }
}

/** The stored records, by the same rule for each of the three lists. */
export function readRecords(value: unknown, present: RecordsData): StoredLists<RecordsData> {
  const members = membersOf(value)
  const lastUpdated =
    typeof members.lastUpdated === 'string' ? members.lastUpdated : new Date().toISOString()
  const lists: RecordsData = { success: [], partial: [], failed: [], lastUpdated }
  let whole = true
  for (const type of RECORD_TYPES) {
    const found = usableEntries(members[type], present[type])
    lists[type] = found.entries
    if (!found.whole) whole = false
  }
  const entries = RECORD_TYPES.flatMap((type) => lists[type])
  const renamed = renamePending(entries.flatMap((entry) => entry.items ?? []))
  return { lists, whole, asStored: whole && !renamed }
}

/** A file that is no object at all has every list in the wrong form. */
function membersOf(value: unknown): Record<string, unknown> {
  if (isObject(value)) return value as Record<string, unknown>
  return { queue: '', success: '', partial: '', failed: '' }
}

function usableEntries<Entry extends PrintTask>(list: unknown, present: Entry[]) {
  if (list === undefined || list === null) return { entries: [], whole: true }
  if (!Array.isArray(list)) return { entries: present, whole: false }
  const entries: Entry[] = list.filter(isObject)
  const repaired = entries.filter(dropOddItems)
  return { entries, whole: entries.length === list.length && !repaired.length }
}

/** A task whose items are no list of objects could never be printed to its end. */
function dropOddItems(entry: { items?: unknown }) {
  const { items } = entry
  if (items === undefined || items === null) return false
  if (Array.isArray(items) && items.every(isObject)) return false
  entry.items = Array.isArray(items) ? items.filter(isObject) : []
  return true
}

const isObject = (value: unknown) =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Earlier versions called a waiting task or item "pending". Tells whether one was renamed. */
function renamePending(entries: { status?: string }[]) {
  const pending = entries.filter((entry) => entry.status === 'pending')
  for (const entry of pending) entry.status = 'received'
  return pending.length > 0
}
