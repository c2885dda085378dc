import type { PrintTask } from '../../shared/records/print-task'
import { getOrderAbandon } from '../order/order-abandon'

/** Adds a task at the end, or lays its fields over the queued task with the same id. */
export function addOrMerge(queue: PrintTask[], task: PrintTask): 'added' | 'merged' {
  const index = queue.findIndex(({ id }) => id === task.id)
  if (index >= 0) {
    queue[index] = { ...queue[index], ...task }
    return 'merged'
  }
  task.status ||= 'received'
  task.createdAt ||= new Date().toISOString()
  queue.push(task)
  return 'added'
}

/**
 * The cloud can give an order that was not finished here to another terminal. Completes when the notice is
 * on disk; never fails.
 */
export async function reportAbandoned(task: PrintTask): Promise<void> {
  if (task.status && task.status !== 'received' && task.status !== 'processing') return
  try {
    const outbox = getOrderAbandon()
    outbox.addAbandon(task.order_id, 'manual_remove', task.order_sn || '')
    outbox.flushPending().catch(() => {})
    await outbox.saved()
  } catch (error) {
    console.error('[UnifiedQueueManager] The cloud was not told of a removed task:', error)
  }
}
