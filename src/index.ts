import { app } from 'electron'
import { checkAppIntegritySync, checkInstallFilesSync } from './main/app-integrity'
import { handleCloseLogic, initCloseFlow } from './main/close-flow'
import { appConfig, loadLocalConfig, saveLocalConfig } from './main/config'
import type { ShellContext } from './main/context'
import { flags } from './main/exit-flag'
import * as files from './main/ipc/files'
import * as queue from './main/ipc/queue'
import * as system from './main/ipc/system'
import * as window from './main/ipc/window'
import { registerUpdateRequests } from './main/not-yet'
import { resolveAppUserModelId } from './main/notification-identity'
import { checkProcessingPrintTasks, initTaskRecovery } from './main/task-recovery'
import { destroyTray, initTray } from './main/tray'
import { cleanupAllResources, onBeforeQuit, onUiProcessGone } from './quit'
import { shell } from './shell-state'
import { openMainWindow, runStartupSequence } from './start-up'

// The development server needs what these warnings are about.
if (!app.isPackaged) process.env.ELECTRON_DISABLE_SECURITY_WARNINGS = 'true'
if (process.platform === 'win32') app.setAppUserModelId(resolveAppUserModelId(app))

checkAppIntegritySync()
checkInstallFilesSync()

const getMainWindow = () => shell.mainWindow

const context: ShellContext = {
  getMainWindow,
  flags,
  appConfig,
  saveLocalConfig,
  loadLocalConfig,
  getRendererUIReady: () => shell.rendererUIReady,
  setRendererUIReady: (ready) => {
    shell.rendererUIReady = ready
  },
  getUpdateChecker: () => shell.updateChecker,
  getTerminalSocketClient: () => shell.terminalSocketClient,
  getUnifiedQueueManager: () => shell.unifiedQueueManager,
  getAutoPrintQueueHandler: () => shell.autoPrintQueueHandler,
  getPrinterHealthChecker: () => shell.printerHealthChecker,
  getDirectoryListener: () => shell.directoryListener,
  checkProcessingPrintTasks,
  cleanupAllResources,
  handleCloseLogic,
}

window.register(context)
queue.register(context)
system.register(context)
files.register(context)
registerUpdateRequests?.(context)
initCloseFlow({ getMainWindow, checkProcessingPrintTasks, cleanupAllResources })
initTaskRecovery({ getMainWindow })
initTray({ getMainWindow, handleCloseLogic })

app.on('window-all-closed', () => {
  if (shell.windowExpected) return
  destroyTray()
  app.quit()
})
app.on('before-quit', onBeforeQuit)
app.on('render-process-gone', (_event, contents, details) => onUiProcessGone(contents, details))
app.on('child-process-gone', (_event, { type, name, reason }) =>
  console.warn(`[CrashMonitor] ${type} (${name ?? 'N/A'}) gone: ${reason}`),
)
process.on('uncaughtException', (error) => {
  const told = (text: unknown) =>
    console.error(`[CrashMonitor] ${new Date().toISOString()} error`, text)
  told(error?.message)
  told(error?.stack ?? error)
})
process.on('unhandledRejection', (reason) =>
  console.warn('[CrashMonitor] unhandled rejection:', reason),
)

if (app.requestSingleInstanceLock()) {
  app.on('second-instance', onSecondInstance)
} else {
  shell.isSecondInstanceQuit = true
  app.quit()
}

void app.whenReady().then(runStartupSequence)

/** Somebody started the program again and wants to see it. */
function onSecondInstance() {
  const window = shell.mainWindow
  if (!window || window.isDestroyed()) {
    // Shown in any case, also when the window that is being built would have stayed in the tray.
    shell.pendingWindowStateRestore = { skipTaskbar: false, visible: true, minimized: false }
    if (!shell.windowExpected) openMainWindow()
    return
  }
  // Minimised counts as not visible, so it comes first.
  if (window.isMinimized()) window.restore()
  if (!window.isVisible()) window.show()
  window.setSkipTaskbar(false)
  window.focus()
}
