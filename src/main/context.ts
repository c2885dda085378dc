import type { BrowserWindow } from 'electron'
import type { DirectoryListener } from '../modules/auto-print/directory-listener'
import type { UnifiedQueueManager } from '../modules/unified-queue-manager'
import type { AppConfig } from '../shared/records/app-config'
import type { ProcessingTaskCheck } from '../shared/records/queue-data'
import type { flags } from './closing/exit-flag'
import type {
  PrinterHealthChecker,
  PrintQueueHandler,
  TerminalSocketClient,
  UpdateChecker,
} from './collaborators'

/**
 * What the bridge's registrars reach the running program through. Getters, because the instances are
 * created late and some are replaced when the window is rebuilt.
 */
export interface ShellContext {
  getMainWindow(): BrowserWindow | null
  flags: typeof flags
  appConfig: AppConfig
  saveLocalConfig(): boolean
  loadLocalConfig(): void
  getRendererUIReady(): boolean
  setRendererUIReady(ready: boolean): void
  getUpdateChecker(): UpdateChecker | null
  getTerminalSocketClient(): TerminalSocketClient | null
  getUnifiedQueueManager(): UnifiedQueueManager | null
  getAutoPrintQueueHandler(): PrintQueueHandler | null
  getPrinterHealthChecker(): PrinterHealthChecker | null
  getDirectoryListener(): DirectoryListener | null
  checkProcessingPrintTasks(): Promise<ProcessingTaskCheck>
  cleanupAllResources(): Promise<void>
  handleCloseLogic(): Promise<void>
}
