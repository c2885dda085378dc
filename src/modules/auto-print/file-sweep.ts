import fs from 'node:fs'
import path from 'node:path'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import { PRINT_RETENTION_MS } from '../unified-queue-manager'
import { writeCleanupLog } from './cleanup-log'
import { getDefaultDownloadDir } from './download-dir'
import { removeRelatedQueueTasks } from './linked-removal'
import { findSweepObstacle, getProtectedFolders, type ProtectedFolders } from './protected-folders'

/** One deletion in ten leaves a trace. */
const TRACED_SHARE = 0.1

/** Deletes what lies in the download folders for more than 24 hours. */
export class FileSweep {
  /** One warning a folder is enough; a pass comes every hour. */
  private readonly refused = new Set<string>()

  /** Never fails. A folder that cannot be listed ends the pass. */
  async run(folders: Iterable<string>): Promise<void> {
    try {
      const protectedFolders = await getProtectedFolders()
      for (const folder of folders) {
        if (await this.mayBeSwept(folder, protectedFolders)) await sweepFolder(folder)
      }
    } catch (error) {
      logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, '[DirectoryListener] 清理旧文件失败:', error)
    }
  }

  /** The configured folders come from outside: a wrong one must not empty the user's own folders. */
  private async mayBeSwept(folder: string, protectedFolders: ProtectedFolders) {
    if (folder === getDefaultDownloadDir()) return fs.existsSync(folder)
    if (!path.isAbsolute(folder)) return this.refuse(folder, 'its path is not absolute')
    if (!fs.existsSync(folder)) return false
    const obstacle = findSweepObstacle(await fs.promises.realpath(folder), protectedFolders)
    return obstacle ? this.refuse(folder, obstacle) : true
  }

  private refuse(folder: string, reason: string) {
    if (!this.refused.has(folder)) {
      const text = `[DirectoryListener] ${folder} is not cleaned: ${reason}`
      logWarn(LOG_ACTIONS.DIR_CLEANUP_WARN, text)
    }
    this.refused.add(folder)
    return false
  }
}

async function sweepFolder(folder: string) {
  const names = await fs.promises.readdir(folder)
  const now = Date.now()
  for (const name of names) {
    const entry = path.join(folder, name)
    try {
      const status = await fs.promises.stat(entry)
      if (now - status.mtimeMs > PRINT_RETENTION_MS) await deleteEntry(entry, status.isDirectory())
    } catch (error) {
      logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, `[DirectoryListener] 删除过期项失败 ${entry}:`, error)
    }
  }
}

async function deleteEntry(entry: string, isFolder: boolean) {
  const { removedCount, removedRecordCount } = await removeRelatedQueueTasks(entry)
  await fs.promises.rm(entry, { recursive: isFolder, force: isFolder })
  console.log('[DirectoryListener] deleted:', entry)
  if (removedCount + removedRecordCount > 0 && Math.random() < TRACED_SHARE) {
    writeCleanupLog({
      cleanupTime: new Date().toISOString(),
      filePath: entry,
      fileType: isFolder ? 'directory' : 'file',
      removedTaskCount: removedCount,
      removedRecordCount,
      result: 'success',
    })
  }
}
