import type { DeploymentValues } from '../../i18n/deployment-values'
import type { AbandonEntry } from '../records/abandon-entry'
import type { AppConfig } from '../records/app-config'
import type { OnboardingState } from '../records/onboarding'
import type { LogQuery, LogQueryResult } from '../records/operation-log'
import type { QueueAndRecordsSnapshot } from '../records/queue-data'
import type {
  PauseReply,
  PrinterOfflineState,
  QueueReply,
  QueueStatus,
} from '../records/queue-replies'
import type {
  ColdUpdateInfo,
  DownloadProgress,
  PublishedRelease,
  UpdateManifest,
  UpdateState,
} from '../records/update'
import type { ClosePasswordPrompt } from './events'

/**
 * Every request that the page can make of the main process: the channel, what it sends and what it
 * is answered. One interface per registrar in `src/main/ipc`.
 */
export interface BridgeRequests
  extends WindowRequests,
    ClosingRequests,
    SystemRequests,
    QueueRequests,
    FilesRequests,
    CloudRequests,
    UpdateRequests {}

/** `success` tells whether the rest of the answer is there or the text of a failure. */
export type Answer<Content = object> =
  ({ success: true } & Content) | { success: false; error: string }

export interface WindowRequests {
  'minimize-window': () => void
  'maximize-window': () => void
  /** answered when the window is in the tray, or when the close flow has ended */
  'close-window': () => void
  'focus-window': () => void
}

export interface ClosingRequests {
  /** every later change comes as the event "close-password-dialog" */
  'get-close-password-prompt': () => ClosePasswordPrompt
}

export interface DeviceInfo {
  platform: string
  arch: string
  version: string
  device_unique_id: string
  computer_name: string
  os_type: string
  os_name: string
}

export interface ConfigUpdateReply {
  success: true
  /** false: the new values stand in memory only */
  diskSaved: boolean
  autostartFailed?: true
  message?: string
}

export interface WebDownload {
  url: string
  filename: string
  openAfterDone?: boolean
}

export interface SystemRequests {
  'get-onboarding-completed': () => boolean
  'set-onboarding-completed': () => true
  'clear-onboarding-completed': () => true
  /** names what was cleared */
  'clear-print-queue-files': () => string[]
  'clear-local-config': () => boolean
  'get-cold-update-marker': () => boolean
  'clear-cold-update-marker': () => true
  'get-reinstall-marker': () => boolean
  'clear-reinstall-marker': () => true
  /** no screen asks yet */
  'set-reinstall-marker': () => true
  'get-reinstall-bind': () => string | null
  'set-reinstall-bind': (timestamp?: string | number | null) => boolean
  'clear-reinstall-bind': () => boolean
  'get-onboarding-state': () => OnboardingState | null
  'set-onboarding-state': (state: OnboardingState) => boolean
  'get-device-info': () => { success: true; deviceInfo: DeviceInfo }
  'get-local-config': () => (AppConfig & { __config_corrupted: boolean }) | null
  'update-app-config': (changes: Partial<AppConfig>) => ConfigUpdateReply
  /** no screen asks yet */
  'set-autostart': (enable: boolean) => Answer
  /** no screen asks yet */
  'get-autostart-status': () => Answer<{ enabled: boolean }>
  'open-external-url': (url: string) => void
  /** no screen asks yet */
  'download-external-file': (download: WebDownload) => Answer<{ filePath: string }>
  'open-manual-window': () => { success: true }
  'get-app-version': () => string
  'set-store-id': (id: string) => Answer
  'set-terminal-id': (id: string) => Answer
  'get-connection-status': () => { connected: boolean; initialized: boolean }
}

export interface SystemPrinterEntry {
  name: string
  displayName: string
  isDefault: boolean
}

export interface QueueRequests {
  'get-all-queue-and-records': () => QueueAndRecordsSnapshot
  /** no screen asks yet */
  'start-auto-print-queue': () => QueueReply
  'pause-auto-print-queue': () => QueueReply | PauseReply
  'resume-auto-print-queue': () => QueueReply
  /** no screen asks yet */
  'get-auto-print-queue-status': () => QueueStatus
  'get-printer-offline-state': () => { success: true; data: Record<string, PrinterOfflineState> }
  'is-printer-offline': (printerId: number | string) => { success: true; isOffline: boolean }
  'retry-all-failed-items': (taskId: string) => QueueReply
  'retry-partial-failed-items': (taskId: string) => QueueReply
  'move-auto-print-task-to-top': (task: string | { taskId: string }) => QueueReply
  'delete-queue-task': (task: { taskId: string; taskType: string }) => QueueReply
  /** `tab` of the print board; `total` and unknown ones clear everything finished */
  'clear-queue-tasks': (request: { tab?: string }) => QueueReply
  'get-real-printer-list': () => SystemPrinterEntry[]
}

/** What the uninstall helper needs to sign the terminal off. */
export interface UninstallConfig {
  device_unique_id: string
  uninstall_token: string
  tenant_id: number
  store_id: number
  api_base_url: string
}

export interface FileCleanupOptions {
  monitorDir?: string
  downloadDir?: string
  logSaveDays?: number | string
  /** ignored: print files always stay for a day */
  saveDays?: unknown
}

export interface FilesRequests {
  'get-default-download-path': () => Answer<{ path: string }>
  'query-local-logs': (query: LogQuery) => LogQueryResult
  'write-local-log': (entry: { action: string; detail?: string }) => Answer
  /** no screen asks yet */
  'get-abandon-status': () => { pendingCount: number; pendingList: AbandonEntry[] }
  /** no screen asks yet */
  'retry-abandon-queue': () => Answer<{ pendingCount: number }>
  'save-uninstall-config': (config: UninstallConfig) => Answer
  'reload-file-cleanup-config': (options?: FileCleanupOptions) => Answer<{ save_days: number }>
}

/** One POST to the business API or to a store-opening agent. */
export interface CloudCreation {
  address: string
  /** JSON */
  body: string
  /** the login that it speaks for */
  token?: string
}

export interface CloudRequests {
  /**
   * Makes a store, a company or a printer's record. It goes out once: a browser would send it again by itself
   * when the connection breaks, and make a second one. What came is told as it stands, refusals included.
   */
  'create-in-cloud': (creation: CloudCreation) => Answer<{ status: number; text: string }>
  /** what the texts say about the operator of the service, as it stands beside this installation */
  'get-deployment-texts': () => DeploymentValues
}

/** The answer of an update operation; `message` says why it was refused. */
export interface UpdateReply {
  success: boolean
  message?: string
}

export type UpdateCheckReply =
  | { success: false; message: string }
  | {
      success: true
      hasUpdate: boolean
      /** the installer lies on disk: `manifest` then carries its `filePath` */
      alreadyDownloaded: boolean
      manifest: UpdateManifest | ColdUpdateInfo | null
    }

/** Counts the tasks that an installation would interrupt; a warning, not a lock. */
export interface UpdateTaskGate {
  success: boolean
  blocked: boolean
  processingCount: number
  queuingCount: number
  orderNos: (number | string)[]
}

export interface UpdateRequests {
  'open-announcements-window': () => { success: true }
  'check-for-update': () => UpdateCheckReply
  'confirm-update-download': () => UpdateReply & { alreadyDownloaded?: boolean }
  /** no screen asks yet */
  'hide-update-prompt': () => UpdateReply
  'cancel-update-download': () => UpdateReply
  'retry-update-download': () => UpdateReply
  /** no screen asks yet */
  'get-update-manifest': () => UpdateManifest | null
  /** no screen asks yet */
  'update-get-state': () => { state: UpdateState; progress: DownloadProgress }
  'reset-update-state': () => Answer<{ cleaned: string[] }>
  'apply-cold-update': (installer: { filePath: string; version: string }) => Answer
  'get-cold-update-info': () => ColdUpdateInfo | null
  /** no screen asks yet */
  'dismiss-cold-update': () => UpdateReply
  'get-update-mark': () => UpdateManifest | null
  'update-ui-ready': () => { success: true }
  'check-update-task-gate': () => UpdateTaskGate
  /** no screen asks yet */
  'force-update-finalize-tasks': () =>
    | { success: true; finalizedCount: number; syncedCount?: number }
    | { success: false; message: string }
  /** the terminal describes itself; only `limit` of the record counts */
  'get-update-versions': (query?: { limit?: number; [field: string]: unknown }) => {
    success: boolean
    data: { items: PublishedRelease[]; channel?: string }
  }
  'get-latest-version': (query?: object) => { success: boolean; data: PublishedRelease | null }
}
