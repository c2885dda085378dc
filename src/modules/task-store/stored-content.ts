import fs from 'node:fs'
import type { PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES, type RecordsData } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../log-actions'
import { logError } from '../log-helpers'
import { setAsideDamagedFile } from '../state-file'

/** A virus scanner rarely holds a file for longer; a start without the queue would cost far more. */
const READ_TRIES = 15
const READ_PAUSE_MS = 50

/**
 * The value that a state file holds, undefined when there is no file. One that does not parse is set
 * aside and counts as missing; one that cannot be read fails.
 */
export function readStateFile(file: string): unknown {
  if (!fs.existsSync(file)) return undefined
  const text = readHeldFile(file)
  try {
    return JSON.parse(text)
  } catch {
    report(setAsideDamagedFile(file).damage)
    return undefined
  }
}

function readHeldFile(file: string) {
  for (let tries = 1; tries < READ_TRIES; tries++) {
    try {
      return readText(file)
    } catch {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, READ_PAUSE_MS)
    }
  }
  return readText(file)
}

/** Read as bytes first: big files with Chinese text come a third faster than as text at once. */
const readText = (file: string) => fs.readFileSync(file).toString()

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

const report = (...words: unknown[]) =>
  logError(LOG_ACTIONS.QUEUE_IO_ERROR, '[UnifiedQueueManager]', ...words)

/** What a file gives to memory. `asStored` is false when the file has to be written anew. */
export interface StoredLists<Lists> {
  lists: Lists
  /** nothing had to be left out */
  whole: boolean
  asStored: boolean
}

/** The stored queue; what is no list leaves the present one as it is. */
export function readQueue(value: unknown, present: PrintTask[]): StoredLists<PrintTask[]> {
  const { entries, whole } = usableEntries(membersOf(value).queue, present)
  let asStored = whole
  for (const task of entries) {
    if (renamePending([task])) asStored = false
    if (renamePending(task.items)) asStored = false
  }
  return { lists: entries, whole, asStored }
}

/** The stored records, by the same rule for each of the three lists. */
export function readRecords(value: unknown, present: RecordsData): StoredLists<RecordsData> {
  const members = membersOf(value)
  const lastUpdated =
    typeof members.lastUpdated === 'string' ? members.lastUpdated : new Date().toISOString()
  const lists: RecordsData = { success: [], partial: [], failed: [], lastUpdated }
  let whole = true
  let asStored = true
  for (const type of RECORD_TYPES) {
    const found = usableEntries(members[type], present[type])
    lists[type] = found.entries
    if (!found.whole) whole = false
    for (const entry of found.entries) if (renamePending(entry.items)) asStored = false
  }
  return { lists, whole, asStored: asStored && whole }
}

/** A file that is no object at all has every list in the wrong form. */
function membersOf(value: unknown): Record<string, unknown> {
  if (isObject(value)) return value as Record<string, unknown>
  return { queue: '', success: '', partial: '', failed: '' }
}

function usableEntries<Entry>(list: unknown, present: Entry[]) {
  if (list === undefined || list === null) return { entries: [], whole: true }
  if (!Array.isArray(list)) return { entries: present, whole: false }
  const entries: Entry[] = list.filter(isObject)
  return { entries, whole: entries.length === list.length }
}

const isObject = (value: unknown) =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Earlier versions called a waiting task or item "pending". Tells whether one was renamed. */
function renamePending(entries: { status?: string }[] | undefined) {
  if (!Array.isArray(entries)) return false
  const pending = entries.filter((entry) => entry?.status === 'pending')
  for (const entry of pending) entry.status = 'received'
  return pending.length > 0
}
