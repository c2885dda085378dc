import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'

/** The trace of one deletion that took tasks or records along. */
export interface CleanupLogEntry {
  cleanupTime: string
  filePath: string
  fileType: 'directory' | 'file'
  removedTaskCount: number
  removedRecordCount: number
  result: 'success'
}

/** One file a day of UTC. */
export function writeCleanupLog(entry: CleanupLogEntry): void {
  try {
    const folder = path.join(app.getPath('userData'), 'logs')
    const day = new Date().toISOString().slice(0, 10)
    fs.mkdirSync(folder, { recursive: true })
    const line = `${JSON.stringify(entry)}\n`
    fs.appendFileSync(path.join(folder, `file-cleanup-${day}.jsonl`), line)
  } catch (error) {
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, '[DirectoryListener] 写入清理日志失败:', error)
  }
}
