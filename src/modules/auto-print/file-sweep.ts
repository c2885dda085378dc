import fs from 'node:fs'
import path from 'node:path'
import { leastAgeOf } from '../../shared/recent'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError, logWarn } from '../base/log-helpers'
import { PRINT_RETENTION_MS } from '../unified-queue-manager'
import { writeCleanupLog } from './cleanup-log'
import { removeRelatedQueueTasks } from './linked-removal'
import { trueAgeOf } from './made-in-this-run'
import {
  checkSweep,
  getProtectedFolders,
  identify,
  type ProtectedFolders,
} from './protected-folders'
import { queuedTasks } from './store-access'

/** One deletion in ten leaves a trace. */
const TRACED_SHARE = 0.1

/** Deletes what lies in the download folders for more than 24 hours. */
export class FileSweep {
  /** One warning a folder is enough; a pass comes every hour. */
  private readonly refused = new Set<string>()

  /** Never fails. A folder that cannot be swept costs only itself. */
  async run(folders: Iterable<string>): Promise<void> {
    const protectedFolders = getProtectedFolders()
    for (const folder of folders) {
      try {
        const place = await this.findPlace(folder, await protectedFolders)
        if (place) await sweepFolder(place)
      } catch (error) {
        logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, '[DirectoryListener] 清理旧文件失败:', error)
      }
    }
  }

  /** The configured folders come from outside: a wrong one must not empty the user's own folders. */
  private async findPlace(
    folder: string,
    protectedFolders: ProtectedFolders,
  ): Promise<Place | undefined> {
    if (!path.isAbsolute(folder)) return this.refuse(folder, 'its path is not absolute')
    const real = await fs.promises.realpath(folder).catch(ignoreMissing)
    if (!real) return undefined
    const check = await checkSweep(real, protectedFolders)
    return check.success
      ? { path: real, identity: check.identity }
      : this.refuse(folder, check.reason)
  }

  private refuse(folder: string, reason: string) {
    if (!this.refused.has(folder)) {
      const text = `[DirectoryListener] ${folder} is not cleaned: ${reason}`
      logWarn(LOG_ACTIONS.DIR_CLEANUP_WARN, text)
    }
    this.refused.add(folder)
    return undefined
  }
}

/** A folder as it was checked. */
interface Place {
  path: string
  identity: string
}

function ignoreMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error
}

async function sweepFolder(place: Place) {
  const names = await fs.promises.readdir(place.path)
  const needed = neededFolders()
  for (const name of names) {
    // Without its files an order that waits for its printer would be lost.
    if (needed.has(name)) continue
    const entry = path.join(place.path, name)
    try {
      const status = await fs.promises.stat(entry)
      if (!isExpired(entry, status.mtimeMs)) continue
      if ((await identify(place.path)) !== place.identity)
        throw new Error('another folder has taken the place of the checked one')
      await deleteEntry(entry, status.isDirectory())
    } catch (error) {
      logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, `[DirectoryListener] 删除过期项失败 ${entry}:`, error)
    }
  }
}

/** A time that lies days ahead comes from a clock that was wrong: such files would stay for years. */
function isExpired(entry: string, changedAt: number) {
  const age = trueAgeOf(entry) ?? Math.abs(leastAgeOf(changedAt))
  return age > PRINT_RETENTION_MS
}

/** By name: the same folder can be written in several ways. */
function neededFolders() {
  const files = queuedTasks().flatMap(({ items, pickup_code_local_path }) => [
    pickup_code_local_path,
    ...(items ?? []).map(({ print_url }) => print_url),
  ])
  return new Set(files.flatMap((file) => (file ? path.basename(path.dirname(file)) : [])))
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
