import { t } from '../../../shared/messages'
import type { OrderItem } from '../../../shared/records/print-task'
import type { QueueReply } from '../../../shared/records/queue-replies'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { compareQueueTasks } from '../queue-ops'
import { returnToQueue } from '../records/return-to-queue'
import { answerOperator, refuse } from './operator-answer'

const MAX_MANUAL_RETRIES = 3

/** The operator sends an order from the records back to its printer, ahead of the others. */
export const manualRetry = {
  /** Prints every file, also what had come out; a pickup-code page that came out is not printed again. */
  retryAllFailedItems(this: Handler, taskId: string): Promise<QueueReply> {
    return answerOperator('全部重试失败:', () =>
      retry(this, taskId, {
        list: 'failed',
        absent: 'main.queue.notInFailedRecords',
        isPrintedAgain: () => true,
        done: () => t('main.queue.allRetryQueued'),
        notice: () => t('main.queue.manualRetryDone'),
      }),
    )
  },

  retryPartialFailedItems(this: Handler, taskId: string): Promise<QueueReply> {
    return answerOperator('部分重试失败:', () =>
      retry(this, taskId, {
        list: 'partial',
        absent: 'main.queue.notInPartialRecords',
        isPrintedAgain: (item) => item.status === 'failed',
        done: (count) => t('main.queue.retriedItems', { count }),
        notice: (count) => t('main.queue.retriedWait', { count }),
      }),
    )
  },
}

interface RetryKind {
  list: 'failed' | 'partial'
  absent: 'main.queue.notInFailedRecords' | 'main.queue.notInPartialRecords'
  isPrintedAgain: (item: OrderItem) => boolean
  done: (count: number) => string
  notice: (count: number) => string
}

async function retry(handler: Handler, taskId: string, kind: RetryKind): Promise<QueueReply> {
  const store = handler.queueManager
  const record = store?.getRecords()[kind.list].find(({ id }) => id === taskId)
  if (!store || !record) return refuse(kind.absent)
  const retries = record.manual_retry_count ?? 0
  if (retries >= MAX_MANUAL_RETRIES) return refuse('main.queue.maxManualRetry')

  const items = record.items ?? []
  const count = items.filter(kind.isPrintedAgain).length
  const returned = returnToQueue(store, taskId, kind.list, {
    items: items.map((item) => (kind.isPrintedAgain(item) ? unprinted(item) : item)),
    manual_retry_priority: true,
    manual_retry_count: retries + 1,
    last_manual_retry_time: new Date().toISOString(),
    previousStatus: kind.list === 'failed' ? 'failed' : 'partial_completed',
    completedAt: undefined,
    stats: undefined,
  })
  const order = { preferProcessing: false, useAddedAtFallback: false }
  // It shares the write of the move, which tells of a fault.
  store.changeQueue((queue) => queue.sort((a, b) => compareQueueTasks(a, b, order))).catch(() => {})
  await returned

  handler._safeSend('manual-retry-success', { taskId, message: kind.notice(count) })
  if (!handler.isPaused) void handler.startAllPrinterQueues()
  return { success: true, message: kind.done(count) }
}

const unprinted = (item: OrderItem): OrderItem => ({
  ...item,
  status: 'received',
  retry_count: 0,
  error_message: null,
  print_started_time: null,
  print_completed_time: null,
})
