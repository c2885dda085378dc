import path from 'node:path'
import { isRecord } from '../../shared/checked-values'
import type { PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES, type RecordsData } from '../../shared/records/queue-data'
import { readJsonFile, writeStateFile } from '../../shared/state-file'

const QUEUE = 'print-queue.json'
const RECORDS = 'print-records.json'

type Members = Record<string, unknown>

/**
 * The queue and the records as their files hold them, read anew for each question. A file that cannot be
 * read counts as empty for who asks, and fails who wants to change it.
 */
export class FileLists {
  constructor(private readonly queuePath: string | null) {}

  queue(): PrintTask[] {
    return listOf<PrintTask>(orNothing(() => this.read(QUEUE)).queue)
  }

  records(): RecordsData {
    return recordsIn(orNothing(() => this.read(RECORDS)))
  }

  /** Writes when `change` gives true. */
  async changeQueue(change: (queue: PrintTask[]) => boolean) {
    const stored = this.read(QUEUE)
    const queue = listOf<PrintTask>(stored.queue)
    if (change(queue)) await this.write(QUEUE, { ...stored, queue, lastUpdated: new Date() })
  }

  async changeRecords(change: (records: RecordsData) => boolean) {
    const records = recordsIn(this.read(RECORDS))
    if (change(records)) await this.write(RECORDS, records)
  }

  private read(name: string): Members {
    if (!this.queuePath) return {}
    const reading = readJsonFile(path.join(path.dirname(this.queuePath), name))
    if (reading.state === 'locked') throw reading.error
    if (reading.state === 'damaged' && !reading.isBlank) throw new Error(reading.damage)
    return reading.state === 'read' && isRecord(reading.value) ? reading.value : {}
  }

  private async write(name: string, content: object) {
    if (!this.queuePath) throw new Error('there is no data folder')
    const file = path.join(path.dirname(this.queuePath), name)
    await writeStateFile(file, JSON.stringify(content, null, 2))
  }
}

function orNothing(read: () => Members): Members {
  try {
    return read()
  } catch (error) {
    console.warn('[QueueStore] 文件无法读取:', (error as Error).message)
    return {}
  }
}

function recordsIn(stored: Members): RecordsData {
  const lists = Object.fromEntries(RECORD_TYPES.map((type) => [type, listOf(stored[type])]))
  return { ...stored, ...lists } as unknown as RecordsData
}

const listOf = <Entry>(value: unknown) =>
  Array.isArray(value) ? (value.filter(isRecord) as Entry[]) : []
