import type { PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES, type RecordsData, type RecordType } from '../../shared/records/queue-data'
import { readQueue, readRecords } from './stored-content'
import type { Held, Lists } from './task-file'

/** Anything that tells whether an id is meant. */
export interface Ids {
  has(id: string): boolean
}

/** The queue and the records in memory. The lists stay the same, so that who reads one sees it change. */
export class TaskLists {
  readonly queue: PrintTask[] = []
  readonly records: RecordsData = { success: [], partial: [], failed: [], lastUpdated: now() }

  /** what `print-queue.json` holds */
  readonly queueContent: Lists = {
    visit: (each) => {
      for (const task of this.queue) each(task)
    },
    text: (kept) =>
      JSON.stringify({ queue: [...entriesOf(kept), ...this.queue], lastUpdated: now() }),
    takeOver: (value) => {
      const { lists, ...taken } = readQueue(value, this.queue)
      replaceAll(this.queue, lists)
      return taken
    },
  }

  /** what `print-records.json` holds */
  readonly recordsContent: Lists = {
    visit: (each) => {
      for (const type of RECORD_TYPES) for (const entry of this.records[type]) each(entry, type)
    },
    text: (kept) => {
      const withKept = (type: RecordType) => [
        ...this.records[type],
        ...entriesOf(kept.filter(({ list }) => list === type)),
      ]
      return JSON.stringify({
        success: withKept('success'),
        partial: withKept('partial'),
        failed: withKept('failed'),
        lastUpdated: this.records.lastUpdated,
      })
    },
    takeOver: (value) => {
      const { lists, ...taken } = readRecords(value, this.records)
      Object.assign(this.records, lists)
      return taken
    },
  }

  /** In the queue and in the records. */
  find(isMeant: (entry: PrintTask) => boolean): PrintTask[] {
    const found: PrintTask[] = []
    for (const { visit } of [this.queueContent, this.recordsContent]) {
      visit((entry) => isMeant(entry) && found.push(entry))
    }
    return found
  }

  takeTasks(ids: Ids): PrintTask[] {
    return takeOut(this.queue, ids)
  }

  dropRecords(ids: Ids) {
    for (const type of RECORD_TYPES) takeOut(this.records[type], ids)
    this.records.lastUpdated = now()
  }
}

export function replaceAll<Entry>(list: Entry[], entries: readonly Entry[]) {
  list.splice(0, Infinity, ...entries)
}

function takeOut<Entry extends { id: string }>(list: Entry[], ids: Ids): Entry[] {
  const taken = list.filter(({ id }) => ids.has(id))
  if (taken.length)
    replaceAll(
      list,
      list.filter(({ id }) => !ids.has(id)),
    )
  return taken
}

const now = () => new Date().toISOString()

const entriesOf = (held: Held[]) => held.map(({ entry }) => entry)
