import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { OrderItemStatus } from '../../src/shared/records/print-task'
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

/** How a job of the list stands. A partly printed one lacks a document, and must not look whole. */
export const badgeOf = ({ status, record }: PrintJob): Badge =>
  record === 'partial' ? { mark: 'partly', word: 'main.status.calcPartial' } : jobBadges[status]

/** How one document of a job stands; nothing while it prints. */
export const itemBadges: Record<OrderItemStatus, Badge | undefined> = {
  completed: jobBadges.completed,
  failed: jobBadges.failed,
  received: { mark: 'waiting', word: 'print.statusPending' },
  processing: undefined,
}
