import path from 'node:path'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'
import { removeRecords, removeTasks } from './store-access'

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
    const tasks = await removeTasks(isLinked)
    removed.removedCount = tasks.length
    removed.removedTaskIds = tasks.map((task) => task.id)
    const records = await removeRecords(isLinked)
    removed.removedRecordCount = records.length
    removed.removedRecordIds = records.map((entry) => entry.id)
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
