import {
  AutoPrintQueueHandlerV2,
  DirectoryListener,
  getUnifiedQueueManager,
  PrinterHealthChecker,
  TerminalSocketClient,
} from './business-modules'
import type { PrintQueueHandler } from './main/collaborators'
import { appConfig } from './main/settings/config'
import { getDeviceUniqueId } from './main/settings/device-id'
import { takeOverOrdersAside } from './main/upkeep/orders-aside'
import { getLocalLogger, LOG_ACTIONS } from './modules/base/local-logger'
import { safeSendToRenderer } from './modules/base/safe-send'
import type { RecoveryResult } from './modules/task-store/recovery'
import type { UnifiedQueueManager } from './modules/unified-queue-manager'
import { checkQueueAutoStartCondition } from './queue-auto-start'
import { boundLogDays } from './shared/log-retention'
import { isEnding, shellState } from './shell-state'
import { offerTaskRecovery } from './task-recovery-choice'

/** Between two looks at a queue file that another program holds. */
const HELD_FILE_PAUSE_MS = 5000

/**
 * Creates the printing machinery and binds it to the window; runs for every new main window. Each link
 * needs the one before: the identity, the store, the order link, the handler, and only then printing.
 */
export async function initializeAutoPrintSystem(): Promise<void> {
  const window = shellState.mainWindow
  /** A page that crashes meanwhile gets a new window, whose own run must be the only one. */
  const unlessReplaced = async <Result>(work: Promise<Result>) => {
    const result = await work
    if (shellState.mainWindow !== window) throw new Error('its window is gone')
    return result
  }
  try {
    const deviceId = await unlessReplaced(getDeviceUniqueId())
    const recovered = await unlessReplaced(startTaskStore(deviceId))
    await unlessReplaced(startCleaner())
    connectOrderLink(deviceId)
    bindPrintQueue()
    void shellState.autoPrintQueueHandler?.endForceFinalized()
    const recovery = recovered && settleInterrupted(recovered)
    if (recovery) void wakePrintersAfter(recovery)
    createHealthChecker(deviceId)
    await unlessReplaced(purgeMissingFiles())
    await unlessReplaced(decideQueueStart(deviceId, recovery))
    startHealthPatrol()
  } catch (error) {
    console.error('[Main] the print system did not start:', error)
  }
}

async function startTaskStore(deviceId: string): Promise<RecoveryResult | null> {
  if (!getUnifiedQueueManager || !shellState.mainWindow) return null
  const store = getUnifiedQueueManager()
  shellState.unifiedQueueManager = store
  store.setMainWindow(shellState.mainWindow)
  if (deviceId) {
    store.setIdentity(deviceId, deviceId)
    openOperationLog()
  }
  const recovered = await recoverTasks(store)
  return recovered.success && !recovered.resetTasksInfo.length ? null : recovered
}

async function recoverTasks(store: UnifiedQueueManager): Promise<RecoveryResult> {
  await takeOverOrdersAside(store)
  return store.syncOfflineTasks(isBeingPrinted)
}

/** After a crash of the page the print loops go on, and so does the task that each of them holds. */
const isBeingPrinted = (task: { id: string }) =>
  shellState.autoPrintQueueHandler?._isTaskBeingExecuted(task.id) ?? false

/**
 * Settled before anything prints; false when this window's run came to no decision. While another program
 * holds the queue file, nobody knows which tasks were interrupted.
 */
async function settleInterrupted(recovered: RecoveryResult): Promise<boolean> {
  const { mainWindow, unifiedQueueManager: store, autoPrintQueueHandler: handler } = shellState
  if (!store || !handler) return false
  while (!recovered.success) {
    console.warn('[Main] the queue cannot be recovered yet:', recovered.error)
    await new Promise((resolve) => setTimeout(resolve, HELD_FILE_PAUSE_MS).unref())
    if (isEnding() || shellState.mainWindow !== mainWindow) return false
    recovered = await recoverTasks(store)
    // The run of the new window asks about the same tasks.
    if (shellState.mainWindow !== mainWindow) return false
  }
  const undecided = await handler.followHandedOver(recovered.resetTasksInfo)
  return !undecided.length || offerTaskRecovery(handler, undecided)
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
  shellState.directoryListener?.stop()
  shellState.directoryListener = new DirectoryListener()
  await shellState.directoryListener.initialize()
}

function connectOrderLink(deviceId: string) {
  if (!TerminalSocketClient || !shellState.mainWindow) return
  const client = new TerminalSocketClient({
    mainWindow: shellState.mainWindow,
    enableAutoReconnect: true,
  })
  shellState.terminalSocketClient = client
  if (deviceId) client.setDeviceUniqueId?.(deviceId)
  client.connect()
  // The page may have asked before the client existed; this ends its waiting state.
  client.safeSendToRenderer('connection-status-changed', { connected: false })
}

function bindPrintQueue() {
  if (!AutoPrintQueueHandlerV2 || !shellState.mainWindow) return
  // After a window rebuild the handler is kept: a second one would print the same queue.
  if (shellState.autoPrintQueueHandler)
    shellState.autoPrintQueueHandler.mainWindow = shellState.mainWindow
  else shellState.autoPrintQueueHandler = new AutoPrintQueueHandlerV2(shellState.mainWindow)
  const handler = shellState.autoPrintQueueHandler
  Object.assign(globalThis, { autoPrintQueueHandler: handler })
  if (shellState.terminalSocketClient) handler.setWebSocketClient(shellState.terminalSocketClient)
  const hours = appConfig.auto_retry_failed
  if (hours && hours > 0) handler.enableFailedRetry?.(hours)
}

/** Loops that run pass over a task while the question about it is open, and end without it. */
async function wakePrintersAfter(recovery: Promise<boolean>) {
  await recovery
  const handler = shellState.autoPrintQueueHandler
  if (handler && !handler.isPaused) void handler.startAllPrinterQueues()
}

/** Before anything can print: the print gate asks the checker, and fails a task when there is none. */
function createHealthChecker(deviceUniqueId: string) {
  if (!PrinterHealthChecker) return
  shellState.printerHealthChecker = new PrinterHealthChecker({
    wsClient: shellState.terminalSocketClient,
    queueHandler: shellState.autoPrintQueueHandler,
    mainWindow: shellState.mainWindow,
    deviceUniqueId,
  })
  if (shellState.autoPrintQueueHandler) {
    shellState.autoPrintQueueHandler.printerHealthChecker = shellState.printerHealthChecker
  }
}

function startHealthPatrol() {
  void shellState.printerHealthChecker?.start()
  if (!shellState.terminalSocketClient || !PrinterHealthChecker) return
  shellState.terminalSocketClient.onReconnected = () =>
    shellState.printerHealthChecker?.onTerminalReconnect()
}

async function purgeMissingFiles() {
  try {
    const result = await shellState.autoPrintQueueHandler?.purgeMissingFileTasks?.()
    if (result?.purged || result?.reportFailed) {
      console.log('[Main] tasks whose files are gone:', result)
    }
  } catch (error) {
    console.warn('[Main] tasks whose files are gone were not purged:', error)
  }
}

async function decideQueueStart(deviceId: string, recovery: Promise<boolean> | null) {
  const handler = shellState.autoPrintQueueHandler
  if (!handler) return
  // Who has stopped the printers to change the paper must not have them start because the page crashed.
  if (handler.hasRun && handler.isPaused) return tellPaused(true)
  try {
    const { mainWindow } = shellState
    const before = handler.isPaused
    const mayPrint = await checkQueueAutoStartCondition(deviceId)
    // The operator paused or resumed meanwhile: that choice stands, and the page knows it.
    if (handler.isPaused !== before) return
    if (shellState.mainWindow !== mainWindow) return
    if (!mayPrint) return tellPaused(handler.isPaused)
    if (recovery && handler.isPaused) void resumeAfter(recovery, handler)
    else resume(handler)
  } catch (error) {
    console.error('[Main] the queue keeps its state, the start check failed:', error)
  }
}

/** A half-printed order must not print again before the operator was asked whether to delete it. */
async function resumeAfter(recovery: Promise<boolean>, handler: PrintQueueHandler) {
  const { mainWindow } = shellState
  const mayGoOn = (await recovery) && shellState.mainWindow === mainWindow
  if (mayGoOn && handler.isPaused) resume(handler)
}

function resume(handler: PrintQueueHandler) {
  // A task taken now would be broken off half-printed.
  if (isEnding()) return
  handler.resumeQueue()
  tellPaused(false)
}

function tellPaused(isPaused: boolean) {
  safeSendToRenderer(shellState.mainWindow, 'auto-print-queue-updated', { isPaused })
}
