import {
  AutoPrintQueueHandlerV2,
  DirectoryListener,
  getUnifiedQueueManager,
  PrinterHealthChecker,
  TerminalSocketClient,
} from './business-modules'
import type { PrintQueueHandler } from './main/collaborators'
import { appConfig } from './main/config'
import { getDeviceUniqueId } from './main/device-id'
import { safeSendToRenderer } from './main/safe-send'

import { getLocalLogger, LOG_ACTIONS } from './modules/local-logger'
import { checkQueueAutoStartCondition } from './queue-auto-start'
import { SHARED_API_CONFIG } from './shared/api-client'
import { boundLogDays } from './shared/log-days'
import { within } from './shared/time-limit'
import { shell } from './shell-state'
import { offerTaskRecovery } from './task-recovery-choice'

/** The operator's answer about half-printed orders is worth this wait, counted from the question. */
const RECOVERY_HEAD_START_MS = 30_000

/**
 * Creates the printing machinery and binds it to the window; runs for every new main window. Each link
 * needs the one before: the identity, the store, the order link, the handler, and only then printing.
 */
export async function initializeAutoPrintSystem(): Promise<void> {
  try {
    const deviceId = await getDeviceUniqueId()
    const recovery = await startTaskStore(deviceId)
    await startCleaner()
    connectOrderLink(deviceId)
    bindPrintQueue()
    createHealthChecker(deviceId)
    await purgeMissingFiles()
    await decideQueueStart(deviceId, recovery)
    startHealthPatrol()
  } catch (error) {
    console.error('[Main] the print system did not start:', error)
  }
}

/** A question to the operator that is still open. */
interface OpenRecovery {
  askedAt: number
  settled: Promise<void>
}

async function startTaskStore(deviceId: string): Promise<OpenRecovery | null> {
  if (!getUnifiedQueueManager || !shell.mainWindow) return null
  const store = getUnifiedQueueManager()
  shell.unifiedQueueManager = store
  store.setMainWindow(shell.mainWindow)
  if (deviceId) {
    store.setIdentity(deviceId, deviceId)
    openOperationLog()
  }
  const recovered = await store.syncOfflineTasks()
  if (!recovered.success || !recovered.resetTasksInfo.length) return null
  return { askedAt: Date.now(), settled: offerTaskRecovery(store, recovered.resetTasksInfo) }
}

function openOperationLog() {
  try {
    const logger = getLocalLogger()
    logger.info(LOG_ACTIONS.APP_STARTED, { detail: '应用启动' })
    logger.startupClean(boundLogDays(appConfig.save_log_days))
  } catch (error) {
    console.warn('[Main] the operation log was not cleaned:', error)
  }
}

async function startCleaner() {
  if (!DirectoryListener) return
  shell.directoryListener?.stop()
  shell.directoryListener = new DirectoryListener()
  await shell.directoryListener.initialize()
}

function connectOrderLink(deviceId: string) {
  if (!TerminalSocketClient || !shell.mainWindow) return
  const client = new TerminalSocketClient({
    mainWindow: shell.mainWindow,
    enableAutoReconnect: true,
  })
  shell.terminalSocketClient = client
  if (deviceId) client.setDeviceUniqueId?.(deviceId)
  client.connect()
  // The page may have asked before the client existed; this ends its waiting state.
  client.safeSendToRenderer('connection-status-changed', { connected: false })
}

function bindPrintQueue() {
  if (!AutoPrintQueueHandlerV2 || !shell.mainWindow) return
  // After a window rebuild the handler is kept: a second one would print the same queue.
  if (shell.autoPrintQueueHandler) shell.autoPrintQueueHandler.mainWindow = shell.mainWindow
  else shell.autoPrintQueueHandler = new AutoPrintQueueHandlerV2(shell.mainWindow)
  const handler = shell.autoPrintQueueHandler
  Object.assign(globalThis, { autoPrintQueueHandler: handler })
  if (shell.terminalSocketClient) handler.setWebSocketClient(shell.terminalSocketClient)
  const hours = appConfig.auto_retry_failed
  if (hours && hours > 0) handler.enableFailedRetry?.(hours)
}

/** Before anything can print: the print gate asks the checker, and fails a task when there is none. */
function createHealthChecker(deviceUniqueId: string) {
  if (!PrinterHealthChecker) return
  shell.printerHealthChecker = new PrinterHealthChecker({
    wsClient: shell.terminalSocketClient,
    queueHandler: shell.autoPrintQueueHandler,
    mainWindow: shell.mainWindow,
    deviceUniqueId,
    apiBaseUrl: SHARED_API_CONFIG.BASE_URL ?? '',
  })
  if (shell.autoPrintQueueHandler) {
    shell.autoPrintQueueHandler.printerHealthChecker = shell.printerHealthChecker
  }
}

function startHealthPatrol() {
  void shell.printerHealthChecker?.start()
  if (!shell.terminalSocketClient || !PrinterHealthChecker) return
  shell.terminalSocketClient.onReconnected = () => shell.printerHealthChecker?.onTerminalReconnect()
}

async function purgeMissingFiles() {
  try {
    const result = await shell.autoPrintQueueHandler?.purgeMissingFileTasks?.()
    if (result?.purged || result?.reportFailed) {
      console.log('[Main] tasks whose files are gone:', result)
    }
  } catch (error) {
    console.warn('[Main] tasks whose files are gone were not purged:', error)
  }
}

async function decideQueueStart(deviceId: string, recovery: OpenRecovery | null) {
  const handler = shell.autoPrintQueueHandler
  if (!handler) return
  try {
    const before = handler.isPaused
    const mayPrint = await checkQueueAutoStartCondition(deviceId)
    // The operator paused or resumed meanwhile: that choice stands, and the page knows it.
    if (handler.isPaused !== before) return
    if (!mayPrint) return tellPaused(handler.isPaused)
    if (recovery && handler.isPaused) void resumeAfter(recovery, handler)
    else resume(handler)
  } catch (error) {
    console.error('[Main] the queue keeps its state, the start check failed:', error)
  }
}

/** A half-printed order must not print again while the operator is asked whether to delete it. */
async function resumeAfter({ askedAt, settled }: OpenRecovery, handler: PrintQueueHandler) {
  await within(askedAt + RECOVERY_HEAD_START_MS - Date.now(), settled, undefined)
  if (handler.isPaused) resume(handler)
}

function resume(handler: PrintQueueHandler) {
  handler.resumeQueue()
  tellPaused(false)
}

function tellPaused(isPaused: boolean) {
  safeSendToRenderer(shell.mainWindow, 'auto-print-queue-updated', { isPaused })
}
