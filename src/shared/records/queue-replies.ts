import type { PrintTask } from './print-task'

/** The answer of a queue operation; `message` is a text for the operator. */
export interface QueueReply {
  success: boolean
  message?: string
  error?: string
}

export interface PauseReply extends QueueReply {
  /** what the printers still hold; it is printed to its end */
  processingTasks: { id: string; orderNo?: number | string; printerName: string }[]
  hasProcessingTasks: boolean
}

export interface QueueStatus {
  isPaused: boolean
  total: number
  received: number
  processing: number
  completed: number
  failed: number
  currentlyPrintingTask?: PrintTask | null
}

/** Only printers that are unavailable have one. */
export interface PrinterOfflineState {
  offline: true
  reason: string
  offlineAt: number
}
