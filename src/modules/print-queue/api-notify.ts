import { notBuilt } from '../../shared/not-built'
import type { ApiEnvelope } from '../../shared/records/cloud'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'

export type ReportedStatus = 'processing' | 'completed' | 'failed'
export type ItemEvent = 'item_printing' | 'item_completed' | 'item_failed'
export type OrderStatusReply = ApiEnvelope<{ order_status?: number; order_status_text?: string }>

/** Tells cloud and page how each order item fares. */
export const apiNotify = {
  /** Up to three tries; gives the delivered reply or null, never fails. Dates the item. */
  updateOrderItemStatusViaApi(
    this: Handler,
    ...args: [
      item: OrderItem,
      task: PrintTask,
      status: ReportedStatus,
      errorMessage?: string | null,
    ]
  ): Promise<OrderStatusReply | null> {
    return notBuilt('updateOrderItemStatusViaApi', args)
  },
  notifyOrderItemStatusChanged(
    this: Handler,
    ...args: [task: PrintTask, item: OrderItem, event: ItemEvent]
  ): void {
    notBuilt('notifyOrderItemStatusChanged', args)
  },
  notifyOrderStatusChanged(
    this: Handler,
    ...args: [task: Partial<PrintTask>, status: number, statusText?: string]
  ): void {
    notBuilt('notifyOrderStatusChanged', args)
  },
  /** Marks the task as printing and tells the page; null: nothing prints any more. The caller holds the lock. */
  notifyCurrentProcessingTask(this: Handler, ...args: [taskId: string | null]): Promise<void> {
    return notBuilt('notifyCurrentProcessingTask', args)
  },
}
