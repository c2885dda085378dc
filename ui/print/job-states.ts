import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { OrderItem, OrderItemStatus } from '../../src/shared/records/print-task'
import type { State } from '../kit/StateMark.vue'
import type { PrintJob } from '../stores/print-job'

interface Badge {
  mark: State
  word: MessageKey
}

const jobBadges: Record<PrintJob['status'], Badge> = {
  completed: { mark: 'done', word: 'print.statusCompleted' },
  failed: { mark: 'failed', word: 'print.terminated' },
  received: { mark: 'waiting', word: 'orders.statusPending' },
  processing: { mark: 'printing', word: 'print.active' },
}

/** The store can mark an order complete whose documents have not come out here. */
export const isPrinted = ({ status, record, items }: PrintJob) =>
  status === 'completed' &&
  record !== 'partial' &&
  items.every((item) => !item.status || item.status === 'completed')

/** How a job of the list stands. One that lacks a document must not look printed. */
export function badgeOf(job: PrintJob): Badge {
  if (job.record === 'partial') return { mark: 'partly', word: 'main.status.calcPartial' }
  const isComplete = job.status === 'completed' && !isPrinted(job)
  return isComplete ? { mark: 'done', word: 'print.filterCompleted' } : jobBadges[job.status]
}

/** Nothing while it prints. */
const itemBadges: Record<OrderItemStatus, Badge | undefined> = {
  completed: jobBadges.completed,
  failed: jobBadges.failed,
  received: { mark: 'waiting', word: 'print.statusPending' },
  processing: undefined,
}

/** How a document stands in a job of the given state. What still waits when the job has ended does not come. */
export const itemBadgeOf = ({ status }: OrderItem, job: OrderItemStatus) =>
  itemBadges[!status || status === 'received' ? job : status]
