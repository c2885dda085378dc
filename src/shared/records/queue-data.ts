import type { OrderItem, PrintTask, PrintTaskStatus, TaskStats } from './print-task'

/** The content of `print-queue.json` and of every queue snapshot. */
export interface QueueData {
  queue: PrintTask[]
  lastUpdated: string
}

/** A finished task as the records keep it; the list that holds it tells the outcome. */
export interface ArchiveEntry {
  id: string
  order_id?: number | string
  order_sn: number | string | null
  archivedAt: string
  completedAt: string | null
  add_time: string | null
  items: OrderItem[]
  stats: TaskStats
  totalItems: number
  printedItems: number
  failedItems: number
  successRate: number
  errorSummary: string | null
  targetPrinter: string | null
  target_printer_alias: string
  printer_type: number
  memberName: string | null
  is_reprint: boolean
  pickup_code_url: string
  pickup_code_local_path: string
  pickup_code_printed: boolean
  group_id?: number | string | null
  manual_retry_count?: number
  /** only on entries that were sorted anew from an older records file */
  status?: PrintTaskStatus
}

export const RECORD_TYPES = ['success', 'partial', 'failed'] as const
export type RecordType = (typeof RECORD_TYPES)[number]

/** The content of `print-records.json` and of every records snapshot; newest entries first. */
export interface RecordsData {
  success: ArchiveEntry[]
  partial: ArchiveEntry[]
  failed: ArchiveEntry[]
  lastUpdated: string
}

export interface QueueCounts {
  received: number
  completed: number
  partialCompleted: number
  failed: number
  total: number
}

/** The queue and the records as the print board shows them. */
export interface QueueBoard {
  received: PrintTask[]
  completed: ArchiveEntry[]
  partialCompleted: ArchiveEntry[]
  failed: ArchiveEntry[]
  total: QueueCounts
  isPaused: boolean
}

export interface QueueAndRecordsSnapshot {
  success: boolean
  error?: string
  data: QueueBoard
}

/** A task that was printing when the program last stopped and waits again. */
export interface ResetTaskInfo {
  id: string
  orderNo: number | string
  orderSn: number | string
}

/** What is being printed right now, as far as the queue file tells. */
export interface ProcessingTaskCheck {
  hasProcessingTasks: boolean
  processingTasks: { id: string; orderNo?: number | string }[]
  processingCount: number
  queuingCount: number
  orderNos: (number | string)[]
}
