import { keepCleanerFolders, readCleanerFolders } from '../../modules/auto-print/cleaner-folders'
import { getLocalLogger } from '../../modules/local-logger'
import type { FileCleanupOptions } from '../../shared/bridge/requests'
import type { ShellContext } from '../context'

const DEFAULT_LOG_DAYS = 30

/** Takes over how long the operation log stays, and which folders the cleaner looks after. */
export function applyCleanupOptions(ctx: ShellContext, options: FileCleanupOptions | null = {}) {
  const logDays = toLogDays(options?.logSaveDays)
  ctx.appConfig.save_log_days = logDays
  ctx.saveLocalConfig()
  attempt(() => getLocalLogger().updateCleanupDays(logDays))

  const given = { monitorDir: options?.monitorDir || '', downloadDir: options?.downloadDir || '' }
  const isGiven = given.monitorDir || given.downloadDir
  const folders = (!isGiven && readCleanerFolders()) || given
  const cleaner = ctx.getDirectoryListener()
  if (cleaner) cleaner.updateConfig(folders)
  else attempt(() => keepCleanerFolders(folders))
}

function toLogDays(value: FileCleanupOptions['logSaveDays']) {
  const days = Number(value ?? DEFAULT_LOG_DAYS) || DEFAULT_LOG_DAYS
  return Math.min(Math.max(days, 1), 365)
}

function attempt(work: () => void) {
  try {
    work()
  } catch (error) {
    console.error('[Main] clean-up option not applied:', error)
  }
}
