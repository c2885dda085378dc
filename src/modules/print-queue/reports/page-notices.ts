import { t } from '../../../shared/messages'
import { PrintStatusConverter } from '../../../shared/print-status-converter'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'

export type ItemEvent = 'item_printing' | 'item_completed' | 'item_failed'

/** Tells the page what happens to orders and their items. No operation fails. */
export const pageNotices = {
  notifyOrderItemStatusChanged(
    this: Handler,
    task: PrintTask,
    item: OrderItem,
    event: ItemEvent,
  ): void {
    tell('订单项状态变化', () =>
      this._safeSend('print-order-item-status-changed', {
        task_id: task.id,
        order_id: task.order_id,
        order_item_id: item.order_item_id,
        file_name: item.file_name || item.product_name,
        status: item.status,
        retry_count: item.retry_count || 0,
        event_type: event,
        timestamp: new Date().toISOString(),
      }),
    )
  },

  notifyOrderStatusChanged(
    this: Handler,
    task: Partial<PrintTask>,
    status: number,
    statusText?: string,
  ): void {
    tell('订单状态变化', () => {
      const text = statusText || PrintStatusConverter.orderStatusToText(status)
      this._safeSend('print-order-status-changed', {
        task_id: task.id,
        order_id: task.order_id,
        order_sn: task.order_sn ?? undefined,
        order_status: status,
        order_status_text: text,
        message: t('main.queue.orderStatusLabel', { status: text }),
        timestamp: new Date().toISOString(),
      })
    })
  },

  /**
   * Marks a task that starts, and its first waiting item, as printing, and tells the page; null: nothing
   * prints any more. The caller holds the lock.
   */
  async notifyCurrentProcessingTask(this: Handler, taskId: string | null): Promise<void> {
    if (this.mainWindow?.isDestroyed() !== false) return
    try {
      const store = this.queueManager
      const isQueued = taskId !== null && store?.getTask(taskId) !== undefined
      if (isQueued) await store?.changeQueue((queue) => markAsPrinting(queue, taskId))
      const timestamp = new Date().toISOString()
      this._safeSend('current-processing-task-updated', { taskId, timestamp })
      // A change of the queue has told of itself.
      if (!isQueued) store?.notifyQueueUpdate()
    } catch (error) {
      const text = '[AutoPrintQueueHandlerV2] 通知前端当前处理任务失败:'
      logError(LOG_ACTIONS.NOTIFY_ERROR, text, error)
    }
  },
}

function markAsPrinting(queue: PrintTask[], taskId: string) {
  const task = queue.find(({ id }) => id === taskId)
  if (!task) return
  task.status = 'processing'
  const first = task.items?.find(({ status }) => status === 'received')
  if (first) first.status = 'processing'
}

function tell(what: string, send: () => void) {
  try {
    send()
  } catch (error) {
    const text = `[AutoPrintQueueHandlerV2] 通知前端${what}失败:`
    logError(LOG_ACTIONS.NOTIFY_ERROR, text, error)
  }
}
