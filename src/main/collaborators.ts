import type { BrowserWindow } from 'electron'
import type { UpdateChecker } from '../modules/updater'
import type { OrderItem, PrintTask } from '../shared/records/print-task'
import type { QueueBoard, QueueData, ResetTaskInfo } from '../shared/records/queue-data'
import type {
  PauseReply,
  PrinterOfflineState,
  QueueReply,
  QueueStatus,
} from '../shared/records/queue-replies'

/**
 * What the shell and the bridge use of the long-lived instances that they create or are handed.
 * The classes themselves say more; these are the members that the shell may rely on.
 */

export type { UpdateChecker }

export interface PrintQueueHandler {
  mainWindow: BrowserWindow | null
  isPaused: boolean
  /** a pause since then is the operator's */
  hasRun: boolean
  /** the queue stays paused, whoever starts it */
  hasEnded: boolean
  printerHealthChecker: PrinterHealthChecker | null
  currentlyPrintingTasks: Map<string, PrintTask>
  readQueueFile(hideArchived?: boolean): QueueData
  setWebSocketClient(client: TerminalSocketClient): void
  enableFailedRetry?(hours: number): void
  pauseFailedRetry?(): void
  purgeMissingFileTasks?(): Promise<{ purged: number; kept: number; reportFailed: number }>
  /** after a stop: sees to orders that Windows prints by itself, and gives those to decide about */
  followHandedOver(interrupted: ResetTaskInfo[]): Promise<ResetTaskInfo[]>
  /** carries out what was decided about one of them */
  endInterruption(taskId: string, isWanted: boolean): Promise<void>
  /** after an update that did not wait for the printing: sees to what it broke off; never fails */
  endForceFinalized(): Promise<void>
  start(): QueueReply
  /** wakes the printers of waiting tasks; never fails */
  startAllPrinterQueues(): Promise<void>
  pauseQueue(): PauseReply
  resumeQueue(): QueueReply
  readonly _handOvers: {
    /** gives what is to be called when the program lives on */
    stop(): () => void
    endViewers(): Promise<void>
  }
  onAppWillQuit(): Promise<void>
  getQueueStatus(): QueueStatus
  getQueueStatusV2?(): Partial<QueueBoard>
  /** has the printer of an arriving order looked at */
  warmUpPrinterGate?(printer: string): Promise<void>
  retryAllFailedItems(taskId: string): Promise<QueueReply>
  retryPartialFailedItems(taskId: string): Promise<QueueReply>
  moveTaskToTop(taskId: string): Promise<QueueReply>
  deleteQueueTask?(taskId: string, taskType: string): Promise<QueueReply>
  clearRecords?(type: string): Promise<QueueReply>
  /** the cloud may be back: it hears at once what it has missed */
  _tellDueReports?(): void
  updateOrderItemStatusViaApi(
    item: OrderItem,
    task: PrintTask,
    status: 'processing' | 'completed' | 'failed',
    errorMessage?: string | null,
  ): Promise<object | null>
  /** held by a print loop, or by the background confirmation that follows */
  _isTaskBeingExecuted(taskId: string): boolean
  _startAbnormalPrinterMonitor(printer: string): void
  _isAbnormalMonitorActive(printer: string): boolean
  _kickAbnormalMonitor(printer: string): void
}

export interface PrinterHealthChecker {
  start(): Promise<void>
  /** has a patrol begin that could not start; never fails */
  startAnew(): Promise<void>
  stop(): void
  onTerminalReconnect(): void
  getAllOfflineState(): Record<string, PrinterOfflineState>
  isPrinterOffline(printerId: number | string): boolean
}

export interface TerminalSocketClient {
  isConnected: boolean
  ws?: { readyState: number; send(text: string): void } | null
  deviceUniqueId?: string | null
  onReconnected?: () => void
  setDeviceUniqueId?(id: string): void
  connect(): void
  disconnect(): void
  /** drops the orders that are not in the queue yet */
  forgetOrders?(): void
  safeSendToRenderer(channel: string, payload: unknown): void
}

export interface PrinterStatusEvent {
  name?: string
  state?: 'normal' | 'offline' | 'error' | 'unknown'
}
