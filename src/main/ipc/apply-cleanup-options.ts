import {
  folderIn,
  keepCleanerFolders,
  readCleanerFolders,
} from '../../modules/auto-print/cleaner-folders'
import { getLocalLogger } from '../../modules/base/local-logger'
import type { FileCleanupOptions } from '../../shared/bridge/requests'
import { boundLogDays } from '../../shared/log-retention'
import type { ShellContext } from '../context'

/** Takes over how long the operation log stays, and which folders the cleaner looks after. */
export function applyCleanupOptions(ctx: ShellContext, options: FileCleanupOptions | null = {}) {
  const logDays = boundLogDays(options?.logSaveDays)
  ctx.appConfig.save_log_days = logDays
  ctx.saveLocalConfig()
  attempt(() => getLocalLogger().updateCleanupDays(logDays))

  const given = {
    monitorDir: folderIn(options?.monitorDir),
    downloadDir: folderIn(options?.downloadDir),
  }
  const isGiven = given.monitorDir || given.downloadDir
  const folders = (!isGiven && readCleanerFolders()) || given
  const cleaner = ctx.getDirectoryListener()
  if (cleaner) cleaner.updateConfig(folders)
  else attempt(() => keepCleanerFolders(folders))
}

function attempt(work: () => void) {
  try {
    work()
  } catch (error) {
    console.error('[Main] clean-up option not applied:', error)
  }
}
