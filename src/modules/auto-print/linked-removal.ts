import path from 'node:path'
import { type QueueData, RECORD_TYPES } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import { readQueueData, readRecordsData, writeQueueData, writeRecordsData } from './store-access'

export interface LinkedRemoval {
  removedCount: number
  removedTaskIds: string[]
  removedRecordCount: number
  removedRecordIds: string[]
}

/** Names of a file at the top of a task or record. Present ones name their files in the items instead. */
interface FileNames {
  id?: string
  filePath?: string
  file_path?: string
  originalName?: string
  fileName?: string
  file_name?: string
}

/** Takes tasks and records out whose files go with an expired entry of the download folder. */
export async function removeRelatedQueueTasks(expiredPath: string): Promise<LinkedRemoval> {
  const removed: LinkedRemoval = {
    removedCount: 0,
    removedTaskIds: [],
    removedRecordCount: 0,
    removedRecordIds: [],
  }
  const isLinked = (entry: FileNames) => namesFile(entry, expiredPath)
  try {
    const queueData = readQueueData()
    const tasks = queueData?.queue?.filter(isLinked) ?? []
    if (queueData?.queue && tasks.length) {
      const queue = queueData.queue.filter((task) => !isLinked(task))
      const written = writeQueueData({ queue, lastUpdated: new Date().toISOString() })
      tellHandler(queue)
      await written
      removed.removedCount = tasks.length
      removed.removedTaskIds = tasks.map((task) => task.id)
    }
    const records = readRecordsData()
    const entries = RECORD_TYPES.flatMap((type) => records?.[type]?.filter(isLinked) ?? [])
    if (records && entries.length) {
      for (const type of RECORD_TYPES) {
        records[type] = records[type]?.filter((entry) => !isLinked(entry))
      }
      await writeRecordsData({ ...records, lastUpdated: new Date().toISOString() })
      removed.removedRecordCount = entries.length
      removed.removedRecordIds = entries.map((entry) => entry.id)
    }
  } catch (error) {
    const text = '[DirectoryListener] 移除关联打印队列/记录失败:'
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, text, error)
  }
  return removed
}

function namesFile(entry: FileNames, expired: string) {
  const file = entry.filePath || entry.file_path
  const name = entry.originalName || entry.fileName || entry.file_name
  return file === expired || file?.startsWith(expired + path.sep) || name === path.basename(expired)
}

/** In the same step as the change, since a task that came later would be missing in the list. */
function tellHandler(queue: QueueData['queue']) {
  try {
    const { autoPrintQueueHandler: handler } = globalThis as {
      autoPrintQueueHandler?: { syncAllToMemoryQueue?: (queue: QueueData['queue']) => void }
    }
    handler?.syncAllToMemoryQueue?.(queue)
  } catch (error) {
    const text = '[DirectoryListener] 通知内存队列同步失败:'
    logWarn(LOG_ACTIONS.DIR_CLEANUP_WARN, text, error)
  }
}
