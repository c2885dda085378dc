import type { BusinessHoursSlot, CloudId } from '../records/cloud'
import type { OrderData, OrderFileInfo } from '../records/order-data'
import type { OrderItemStatus, PrintTask } from '../records/print-task'
import type { RecordsData } from '../records/queue-data'
import type { PauseReply, QueueReply } from '../records/queue-replies'
import type { ColdUpdateInfo, DownloadProgress, UpdateManifest } from '../records/update'

/** What the page tells the main process without an answer; heard only while the prompt is open. */
export interface PageMessages {
  'close-password-submit': (password: string) => void
  'close-password-cancel': () => void
}

/** `error`: the password was wrong */
export interface ClosePasswordPrompt {
  visible: boolean
  error?: boolean
}

/** The queue as it stands; `records` come along when a task has just been archived. */
export interface QueueUpdate {
  queue: PrintTask[]
  lastUpdated?: string
  records?: Pick<RecordsData, 'success' | 'partial' | 'failed'>
}

/** Every event that the main process pushes to the page, with its payload. */
export interface MainEvents extends UnheardEvents {
  'theme-changed': { is_dark: boolean }
  'close-password-dialog': ClosePasswordPrompt
  /** the pause flag alone comes once, when the start has decided whether the queue runs */
  'auto-print-queue-updated': { isPaused: boolean } | QueueUpdate
  'print-records-updated': RecordsData | { cleared: true; type: string }
  'printer-offline-state-changed': { printerId: CloudId; isOffline: boolean; reason: string }
  'connection-status-changed': { connected: boolean }
  'new-order-received': OrderData & { order_id: CloudId; added_at: string }
  'store-status-changed': {
    is_open?: boolean
    business_hours_mode?: number | string
    business_hours?: BusinessHoursSlot | Record<string, BusinessHoursSlot[]>
    reason: string
    timestamp?: number | string
  }
  'update-available': Offered<UpdateManifest>
  'update-downloading': Offered<{ version: string; updateType: string }>
  'update-download-progress': DownloadProgress
  /** the transfer has ended; the file is not verified yet */
  'update-download-complete': { size: number }
  'update-download-failed': Offered<{ error: string }>
  'update-cold-ready': Offered<ColdUpdateInfo>
  /** `_silent`: found by a periodic check; `filePath`: the installer lies on disk */
  'update-mark-shown': Offered<UpdateManifest & { filePath?: string; _silent?: boolean }>
}

/** The page can hear these, too, but no screen listens yet. */
interface UnheardEvents {
  /** reserved: nothing sends it */
  'app-closed': undefined
  /** something changed: ask for the queue */
  'print-queue-updated': undefined
  'print-queue-paused': QueueReply | PauseReply
  'print-queue-resumed': QueueReply
  'manual-retry-success': { taskId: string; message: string }
  'task-moved-to-top': { taskId: string; message: string }
  'current-processing-task-updated': { taskId: string | null; timestamp: string }
  'queue-file-changed': { type: 'queue-updated'; timestamp: number; queueLength: number }
  'trigger-queue-processing': { timestamp: number; queueLength: number }
  'print-order-item-status-changed': {
    task_id: string
    order_id?: CloudId
    order_item_id?: CloudId
    file_name?: string
    status?: OrderItemStatus
    retry_count: number
    event_type: 'item_printing' | 'item_completed' | 'item_failed'
    timestamp: string
  }
  'print-order-status-changed': {
    task_id?: string
    order_id?: CloudId
    order_sn?: CloudId
    order_status: CloudId
    order_status_text: string
    message: string
    timestamp: string
  }
  'print-pickup-code-status-changed': {
    task_id: string
    order_id?: CloudId
    order_sn?: CloudId
    status: string
    error_message: string | null
    timestamp: string
  }
  'printer-health-status-changed': {
    printerName: string
    status: 'half_open' | 'recovered' | 'circuit_open'
    message: string
    timestamp: number
  }
  'printer-error-detected': {
    printerName: string
    printerAlias?: string
    errorType: string
    message: string
    timestamp: number
  }
  'connection-lost': { code: number; reason: string; timestamp: number; reconnectAttempts: number }
  'connection-restored': Record<string, never>
  /** takes the place of a pop-up that could not be shown */
  'show-new-order-notification': OrderData & { id: CloudId; receivedAt: number }
  'file-downloaded-for-print': {
    filePath: string
    orderId?: CloudId
    orderData: OrderData
    fileInfo: OrderFileInfo
    timestamp: number
  }
  'order-status-updated': {
    order_id?: CloudId
    order_status: CloudId
    order_status_text?: string
  }
  'pickup-code-status-checked': {
    order_id?: CloudId
    has_pickup_code?: boolean
    pickup_code_url?: string
    pickup_code_local_path?: string
  }
  'cancel-order-processed': { order_id?: CloudId; order_sn?: CloudId; removed_count: number }
  'complete-order-processed': { order_id?: CloudId; order_sn?: CloudId; moved_count: number }
}

/** `channel` is the release channel of this terminal. */
type Offered<Payload> = Payload & { channel: string }
