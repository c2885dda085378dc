import { app } from 'electron'
import { attempt } from './main/attempt'
import { flags, shouldAutoRestart, writeExitFlag } from './main/closing/exit-flag'
import { printerWatch } from './main/printer-watch'
import { destroyTray } from './main/screen/tray'
import { CLOSE_FORCE_EXIT_DELAY_MS } from './main/shell-constants'
import { releasePowerManagement } from './main/upkeep/power-manager'
import { stopWatchdog } from './main/upkeep/watchdog'
import { getLocalLogger, LOG_ACTIONS } from './modules/base/local-logger'
import { getOrderAbandon } from './modules/order/order-abandon'
import { getPdfWorkerHost } from './modules/pdf-worker/host'
import { within } from './shared/time-limit'
import { shellState } from './shell-state'

/** Long enough for the store's and the log's last writes. */
const QUIT_LIMIT_MS = 5000
/** The end of it belongs to what has changed during the clean-up. */
const LAST_SAVE_MS = 1000

const clean = (name: string, work: () => unknown) => attempt('Cleanup', name, work)

/** Releases everything that would keep the program alive. A second run, also at once, does no harm. */
export async function cleanupAllResources(): Promise<void> {
  console.log('[Cleanup] begins')
  // First nothing new may begin: a task that ended unsaved would be printed again at the next start.
  await clean('the print queue', () => shellState.autoPrintQueueHandler?.pauseQueue())
  await clean('the order link', () => shellState.terminalSocketClient?.disconnect())
  await saveOrders()
  await Promise.all([
    clean('the health patrol', () => shellState.printerHealthChecker?.stop()),
    clean('the download-folder cleaner', () => shellState.directoryListener?.stop()),
    clean('the task store', () => shellState.unifiedQueueManager?.stopConsistencyCheck()),
    clean('the print loops', () => shellState.autoPrintQueueHandler?.onAppWillQuit()),
    clean('the operation log', () => getLocalLogger().stopCleanupTimer()),
    clean('the update checker', () => shellState.updateChecker?.stop()),
    clean('the power settings', releasePowerManagement),
    clean('the PDF worker', () => getPdfWorkerHost().dispose()),
  ])
  console.log('[Cleanup] done')
}

/** The tasks, and the notices of given-up ones that the cloud still has to get. */
export async function saveOrders(): Promise<void> {
  await Promise.all([
    clean('saving the tasks', () => shellState.unifiedQueueManager?.flushAll()),
    clean('saving the notices', () => getOrderAbandon().saved()),
  ])
}

/**
 * The platform's quit notification. It would end the program as soon as this returns, so the quit is
 * held back, cleaned up after, and then carried out whatever is still open.
 */
export function onBeforeQuit(event: { preventDefault(): void }) {
  if (shellState.isSecondInstanceQuit) return
  event.preventDefault()
  if (shellState.isQuitting) return
  shellState.isQuitting = true

  // The operator's close has cleaned up once already, and promises a shorter end.
  const limit = flags.forceQuit ? CLOSE_FORCE_EXIT_DELAY_MS : QUIT_LIMIT_MS
  // Arranged before anything that could fail: this quit is the only one that is listened to.
  const lastResort = setTimeout(() => app.exit(0), limit)

  const quit = (name: string, work: () => unknown) => void attempt('Quit', name, work)
  quit('the shutdown line', () =>
    getLocalLogger().info(LOG_ACTIONS.APP_SHUTDOWN, {
      detail: `应用退出（forceQuit=${flags.forceQuit}）`,
    }),
  )
  quit('the exit flag', classifyQuit)
  const cleanup = cleanupAllResources()
  quit('the tray icon', destroyTray)
  quit('the watchdog', stopWatchdog)
  quit('the printer watch', () => printerWatch.stop())
  quit('the last save', async () => {
    await within(limit - LAST_SAVE_MS, cleanup, undefined)
    await Promise.all([saveOrders(), getLocalLogger().flush()])
    clearTimeout(lastResort)
    app.exit(0)
  })
}

function classifyQuit() {
  if (flags.forceQuit) return writeExitFlag('normal')
  if (shellState.isUpdating) return writeExitFlag('update')
  console.warn('[Main] a quit that nobody asked for')
  if (!shouldAutoRestart()) return writeExitFlag('crash_limit')
  writeExitFlag('crash')
  app.relaunch()
}
