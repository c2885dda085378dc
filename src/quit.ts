import { app, type WebContents } from 'electron'
import { flags, shouldAutoRestart, writeExitFlag } from './main/exit-flag'
import { getPdfWorkerHost, printerWatch } from './main/not-yet'
import { releasePowerManagement } from './main/power-manager'
import { destroyTray } from './main/tray'
import { stopWatchdog } from './main/watchdog'
import { getLocalLogger, LOG_ACTIONS } from './modules/local-logger'
import { within } from './shared/time-limit'
import { isEnding, liveMainWindow, shellState } from './shell-state'
import { openMainWindow } from './start-up'

/** Long enough for the store's and the log's last writes. */
const QUIT_LIMIT_MS = 5000
/** Time for the system to let go of a dead page's process. */
const REBUILD_DELAY_MS = 1000

/** Runs one step, at once; what fails is told and costs only this step. */
async function step(tag: string, name: string, work: () => unknown) {
  try {
    await work()
  } catch (error) {
    console.warn(`[${tag}] ${name} failed:`, error)
  }
}

/** Releases everything that would keep the program alive. A second run, also at once, does no harm. */
export async function cleanupAllResources(): Promise<void> {
  console.log('[Cleanup] begins')
  const clean = (name: string, work: () => unknown) => step('Cleanup', name, work)
  await clean('the health patrol', () => shellState.printerHealthChecker?.stop())
  await clean('the download-folder cleaner', () => shellState.directoryListener?.stop())
  await clean('the task store', () => {
    shellState.unifiedQueueManager?.stopConsistencyCheck()
    return shellState.unifiedQueueManager?.flushAll()
  })
  await clean('the print queue', () => {
    shellState.autoPrintQueueHandler?.pauseQueue()
    return shellState.autoPrintQueueHandler?.onAppWillQuit()
  })
  await clean('the order link', () => shellState.terminalSocketClient?.disconnect())
  await clean('the operation log', () => getLocalLogger().stopCleanupTimer())
  await clean('the update checker', () => shellState.updateChecker?.stop())
  await clean('the power settings', releasePowerManagement)
  await clean('the PDF worker', () => getPdfWorkerHost?.().dispose())
  console.log('[Cleanup] done')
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

  void step('Cleanup', 'the shutdown line', () =>
    getLocalLogger().info(LOG_ACTIONS.APP_SHUTDOWN, {
      detail: `应用退出（forceQuit=${flags.forceQuit}）`,
    }),
  )
  classifyQuit()
  const cleanup = cleanupAllResources().then(() => getLocalLogger().flush())
  destroyTray()
  stopWatchdog()
  printerWatch?.stop()
  void within(QUIT_LIMIT_MS, cleanup, undefined).then(() => app.exit(0))
}

function classifyQuit() {
  if (flags.forceQuit) return writeExitFlag('normal')
  if (shellState.isUpdating) return writeExitFlag('update')
  console.warn('[Main] a quit that nobody asked for')
  if (!shouldAutoRestart()) return writeExitFlag('crash_limit')
  writeExitFlag('crash')
  app.relaunch()
}

/** A page's process has ended. Only the main window's is worth a rebuild. */
export function onUiProcessGone(
  contents: WebContents,
  details: { reason: string; exitCode: number },
) {
  console.error(`[CrashMonitor] page process gone: ${details.reason}, ${details.exitCode}`)
  if (isEnding()) return
  const window = liveMainWindow()
  if (window?.webContents !== contents) return
  if (!shouldAutoRestart()) {
    console.error('[CrashMonitor] too many crashes, the program ends')
    writeExitFlag('crash_limit')
    app.exit(1)
    return
  }

  // A window that was never placed follows the start rule again, or nobody would ever see it.
  if (shellState.windowPlaced) {
    void step('CrashRecover', 'the state of the old window', () => {
      const minimized = window.isMinimized()
      const visible = window.isVisible()
      // The platform tells nothing of the taskbar; the window is off it exactly while it hides in the tray.
      const skipTaskbar = !visible && !minimized
      shellState.pendingWindowStateRestore = { skipTaskbar, visible, minimized }
    })
  }
  shellState.windowExpected = true
  void step('CrashRecover', 'the end of the old window', () => window.destroy())
  void cleanupWindowBoundInstances()
  setTimeout(rebuildWindow, REBUILD_DELAY_MS)
}

function rebuildWindow() {
  if (isEnding()) return
  try {
    openMainWindow()
  } catch (error) {
    console.error('[CrashRecover] the window cannot be rebuilt:', error)
    writeExitFlag('crash')
    app.relaunch()
    app.exit(1)
  }
}

/**
 * Lets go of what holds the old window and is created anew with the next one. The print queue handler
 * and the task store stay: they are bound to the new window, and no print is broken off.
 */
export async function cleanupWindowBoundInstances(): Promise<void> {
  const { terminalSocketClient, printerHealthChecker, updateChecker } = shellState
  shellState.terminalSocketClient = null
  shellState.printerHealthChecker = null
  shellState.updateChecker = null
  const release = (name: string, work: () => unknown) => step('CrashRecover', name, work)
  await release('the order link', () => terminalSocketClient?.disconnect())
  await release('the health patrol', () => printerHealthChecker?.stop())
  await release('the update checker', () => updateChecker?.stop())
  console.log('[CrashRecover] the print queue goes on and gets the new window')
}
