import type { BrowserWindow } from 'electron'
import type { PrinterStatusSource } from '../shared/records/app-config'
import type { PrintTask } from '../shared/records/print-task'
import type { QueueBoard } from '../shared/records/queue-data'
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

export interface PrintQueueHandler {
  mainWindow: BrowserWindow | null
  isPaused: boolean
  printerHealthChecker: PrinterHealthChecker | null
  currentlyPrintingTasks: Map<string, PrintTask>
  setWebSocketClient(client: TerminalSocketClient): void
  enableFailedRetry?(hours: number): void
  purgeMissingFileTasks?(): Promise<{ purged: number; kept: number; reportFailed: number }>
  start(): QueueReply
  pauseQueue(): PauseReply
  resumeQueue(): QueueReply
  onAppWillQuit(): Promise<void>
  getQueueStatus(): QueueStatus
  getQueueStatusV2?(): Partial<QueueBoard>
  retryAllFailedItems(taskId: string): Promise<QueueReply>
  retryPartialFailedItems(taskId: string): Promise<QueueReply>
  moveTaskToTop(taskId: string): Promise<QueueReply>
  deleteQueueTask?(taskId: string, taskType: string): Promise<QueueReply>
  clearRecords?(type: string): Promise<QueueReply>
  /** held by a print loop, or by the background confirmation that follows */
  _isTaskBeingExecuted(taskId: string): boolean
  _startAbnormalPrinterMonitor?(printer: string): void
  _isAbnormalMonitorActive?(printer: string): boolean
  _kickAbnormalMonitor?(printer: string): void
}

export interface PrinterHealthChecker {
  start(): Promise<void>
  stop(): void
  onTerminalReconnect(): void
  getAllOfflineState(): Record<string, PrinterOfflineState>
  isPrinterOffline(printerId: number | string): boolean
}

export interface TerminalSocketClient {
  isConnected: boolean
  onReconnected?: () => void
  setDeviceUniqueId?(id: string): void
  connect(): void
  disconnect(): void
  safeSendToRenderer(channel: string, payload: unknown): void
}

export interface UpdateChecker {
  currentVersion: string
  setDeviceId(id: string): void
  reportPendingUpdateOutcome(): Promise<void>
  setRendererReady(): void
  start(): Promise<void>
  stop(): void
  setStoreId(id: string): void
  setTerminalId(id: string): void
  getCurrentVersion(): string
}

export interface PrinterStatusEvent {
  name?: string
  state?: 'normal' | 'offline' | 'error' | 'unknown'
}

/** The client of the printer-watch helper; one per process. */
export interface PrinterWatch {
  start(): void
  stop(): void
  applySourceChange(source: PrinterStatusSource): boolean
  on(event: 'printer_status', listener: (status: PrinterStatusEvent) => void): unknown
}

export interface PdfWorkerHost {
  dispose(): void
}

/** How the shell creates the instances whose modules may fail to load. */
export interface BusinessClasses {
  AutoPrintQueueHandlerV2: new (mainWindow: BrowserWindow) => PrintQueueHandler
  PrinterHealthChecker: new (options: {
    wsClient: TerminalSocketClient | null
    queueHandler: PrintQueueHandler | null
    mainWindow: BrowserWindow | null
    deviceUniqueId: string
    apiBaseUrl: string
  }) => PrinterHealthChecker
  TerminalSocketClient: new (options: {
    mainWindow: BrowserWindow
    enableAutoReconnect: boolean
  }) => TerminalSocketClient
  UpdateChecker: new (options: {
    mainWindow: BrowserWindow
    currentVersion: string
  }) => UpdateChecker
}
