import './first-checks'

import { app } from 'electron'
import { loadingIsOver } from './load-failure'
import { handleCloseLogic, initCloseFlow } from './main/closing/close-flow'
import { flags } from './main/closing/exit-flag'
import { checkProcessingPrintTasks, initTaskRecovery } from './main/closing/task-recovery'
import type { ShellContext } from './main/context'
import * as closing from './main/ipc/closing'
import * as cloud from './main/ipc/cloud'
import * as files from './main/ipc/files'
import * as queue from './main/ipc/queue'
import * as system from './main/ipc/system'
import * as update from './main/ipc/update'
import * as window from './main/ipc/window'
import { bringMainWindowForward } from './main/screen/bring-forward'
import { destroyTray, initTray } from './main/screen/tray'
import { appConfig, loadLocalConfig, saveLocalConfig } from './main/settings/config'
import { onUiProcessGone } from './page-crash'
import { cleanupAllResources, onBeforeQuit } from './quit'
import { isEnding, liveMainWindow, shellState } from './shell-state'
import { openMainWindow, runStartupSequence } from './start-up'

const getMainWindow = () => shellState.mainWindow

const context: ShellContext = {
  getMainWindow,
  flags,
  appConfig,
  saveLocalConfig,
  loadLocalConfig,
  getRendererUIReady: () => shellState.rendererUIReady,
  setRendererUIReady: (ready) => {
    shellState.rendererUIReady = ready
  },
  getUpdateChecker: () => shellState.updateChecker,
  getTerminalSocketClient: () => shellState.terminalSocketClient,
  getUnifiedQueueManager: () => shellState.unifiedQueueManager,
  getAutoPrintQueueHandler: () => shellState.autoPrintQueueHandler,
  getPrinterHealthChecker: () => shellState.printerHealthChecker,
  getDirectoryListener: () => shellState.directoryListener,
  checkProcessingPrintTasks,
  cleanupAllResources,
  handleCloseLogic,
}

window.register(context)
closing.register()
queue.register(context)
system.register(context)
files.register(context)
cloud.register()
update.register(context)
initCloseFlow({ getMainWindow, checkProcessingPrintTasks, cleanupAllResources })
initTaskRecovery({ getMainWindow })
initTray({ getMainWindow, handleCloseLogic })

app.on('window-all-closed', () => {
  if (shellState.windowExpected) return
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
loadingIsOver()
process.on('unhandledRejection', (reason) =>
  console.warn('[CrashMonitor] unhandled rejection:', reason),
)

if (app.requestSingleInstanceLock()) {
  app.on('second-instance', onSecondInstance)
} else {
  shellState.isSecondInstanceQuit = true
  app.quit()
}

void app
  .whenReady()
  .then(runStartupSequence)
  .catch((error) => {
    // Whoever then starts the program again gets a window all the same.
    shellState.windowExpected = false
    throw error
  })

/** Somebody started the program again and wants to see it. */
function onSecondInstance() {
  if (isEnding()) return
  const window = liveMainWindow()
  // A window that is only being built must not go to the tray afterwards.
  if (!window || !shellState.windowPlaced) {
    shellState.pendingWindowStateRestore = {
      skipTaskbar: false,
      visible: true,
      minimized: false,
      maximized: false,
    }
  }
  if (!window) {
    if (!shellState.windowExpected) openMainWindow()
    return
  }
  bringMainWindowForward(window)
}
