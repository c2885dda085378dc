/*
 * Gives the cleaner one way to read and thin out the print queue and the records, whether the task
 * store runs or not. Each call asks for the store first and falls back to the JSON files. Removal
 * has two steps: the entries are chosen from the current data, then a change that drops just these
 * goes to the store or is applied and written here.
 */
import { findQueueFile } from '../../main/queue-files'
import type { PrintTask } from '../../shared/records/print-task'
import {
  type ArchiveEntry,
  type QueueData,
  RECORD_TYPES,
  type RecordsData,
  type RecordType,
} from '../../shared/records/queue-data'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError, logWarn } from '../base/log-helpers'
import { getUnifiedQueueManager } from '../unified-queue-manager'

/**
 * Anything but an array counts as an empty queue, since the content of a file is cast and not
 * checked.
 */
export function queuedTasks(): readonly PrintTask[] {
  const queue = findTaskStore()?.queue ?? readQueue()?.queue
  return Array.isArray(queue) ? queue : []
}

/** Takes the chosen tasks out of the queue and gives them. Without a task store the files serve. */
export async function removeTasks(isGone: (task: PrintTask) => boolean): Promise<PrintTask[]> {
  const store = findTaskStore()
  const data = store?.getQueueData() ?? readQueue()
  if (!Array.isArray(data?.queue)) return []
  // The set holds the objects themselves, not their ids: a task queued before the change runs
  // stays, but the store must hand `remove` the same objects.
  const gone = new Set(data.queue.filter(isGone))
  // The array is changed in place, as the result is not passed back: with b gone, [a, b, c]
  // becomes [a, c]. The filter is done before `splice` empties the array.
  const remove = (queue: PrintTask[]) =>
    queue.splice(0, Infinity, ...queue.filter((task) => !gone.has(task)))
  // Without a match nothing is written, and `lastUpdated` keeps its value.
  if (!gone.size) return []
  if (store) await store.changeQueue(remove)
  else {
    remove(data.queue)
    writeFile('print-queue.json', { ...data, lastUpdated: new Date().toISOString() })
  }
  return [...gone]
}

/** The same for records, in the lists that are named. */
export async function removeRecords(
  isGone: (entry: ArchiveEntry) => boolean,
  types: readonly RecordType[] = RECORD_TYPES,
): Promise<ArchiveEntry[]> {
  const store = findTaskStore()
  const data =
    store?.getRecords() ?? readFile<RecordsData>('print-records.json', '读取记录文件失败')
  if (!data) return []
  // A list that is absent adds nothing here and stays undefined below, so the JSON written has no
  // key for it.
  const gone = new Set(types.flatMap((type) => data[type]?.filter(isGone) ?? []))
  const remove = (records: Partial<RecordsData>) => {
    for (const type of types) records[type] = records[type]?.filter((entry) => !gone.has(entry))
  }
  if (!gone.size) return []
  if (store) await store.changeRecords(remove)
  else {
    remove(data)
    writeFile('print-records.json', data)
  }
  return [...gone]
}

/**
 * Only getting the store is guarded; a failure of its `changeQueue` or `changeRecords` reaches the
 * caller.
 */
function findTaskStore() {
  try {
    return getUnifiedQueueManager()
  } catch (error) {
    const text = '[DirectoryListener] 获取统一队列管理器失败，降级读文件:'
    logWarn(LOG_ACTIONS.DIR_CLEANUP_WARN, text, error)
    return null
  }
}

const readQueue = () => readFile<QueueData>('print-queue.json', '读取队列文件失败')

function readFile<Content>(name: string, complaint: string): Partial<Content> | null {
  const reading = readJsonFile(findQueueFile(name))
  if (reading.state === 'read') return reading.value as Partial<Content> | null
  // A file that is missing or blank is a normal start and not worth a log entry. Other faults are
  // logged, but give null too, so that callers leave the file alone.
  if (reading.state === 'missing' || (reading.state === 'damaged' && reading.isBlank)) return null
  const fault = reading.state === 'damaged' ? reading.damage : reading.error
  logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, `[DirectoryListener] ${complaint}:`, fault)
  return null
}

const writeFile = (name: string, data: unknown) =>
  writeStateFileSync(findQueueFile(name), JSON.stringify(data, null, 2))
