import type { PrintTask } from './print-task'

/** The content of `print-queue.json` and of every queue snapshot. */
export interface QueueData {
  queue: PrintTask[]
  lastUpdated: string
}

/**
 * A finished task as the records keep it; the list that holds it tells the outcome. Most were shortened by
 * archiving, those of orders that the store marked complete have the form of their task.
 */
export interface ArchiveEntry extends PrintTask {
  archivedAt: string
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
