import { app, type BrowserWindow, type WebContents } from 'electron'
import { attempt } from './main/attempt'
import { shouldAutoRestart, writeExitFlag } from './main/closing/exit-flag'
import { saveOrdersAtOnce } from './main/closing/last-save'
import { isEnding, liveMainWindow, shellState, type WindowState } from './shell-state'
import { openMainWindow } from './start-up'

/** Time for the system to let go of a dead page's process. */
const REBUILD_DELAY_MS = 1000

const recover = (name: string, work: () => unknown) => attempt('CrashRecover', name, work)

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
    exitAtOnce()
    return
  }

  void recover('the state of the old window', () => {
    // A window that was never placed follows the start rule again, or nobody would ever see it.
    if (shellState.windowPlaced) shellState.pendingWindowStateRestore = stateOf(window)
  })
  shellState.windowExpected = true
  void recover('the end of the old window', () => window.destroy())
  void cleanupWindowBoundInstances()
  setTimeout(rebuildWindow, REBUILD_DELAY_MS)
}

/** Without a clean-up. */
function exitAtOnce() {
  void recover('the last save', saveOrdersAtOnce)
  app.exit(1)
}

function stateOf(window: BrowserWindow): WindowState {
  const minimized = window.isMinimized()
  const visible = window.isVisible()
  // The platform tells nothing of the taskbar; the window is off it exactly while it hides in the tray.
  const skipTaskbar = !visible && !minimized
  return { skipTaskbar, visible, minimized, maximized: window.isMaximized() }
}

function rebuildWindow() {
  if (isEnding()) return
  try {
    openMainWindow()
  } catch (error) {
    console.error('[CrashRecover] the window cannot be rebuilt:', error)
    writeExitFlag('crash')
    void recover('the new start', () => app.relaunch())
    exitAtOnce()
  }
}

/**
 * Lets go of what holds the old window and is created anew with the next one. The print queue handler
 * and the task store stay: they are bound to the new window, and no print is broken off.
 */
async function cleanupWindowBoundInstances(): Promise<void> {
  const { terminalSocketClient, printerHealthChecker, updateChecker } = shellState
  shellState.terminalSocketClient = null
  shellState.printerHealthChecker = null
  shellState.updateChecker = null
  await recover('the order link', () => terminalSocketClient?.disconnect())
  await recover('the health patrol', () => printerHealthChecker?.stop())
  await recover('the update checker', () => updateChecker?.stop())
  console.log('[CrashRecover] the print queue goes on and gets the new window')
}
