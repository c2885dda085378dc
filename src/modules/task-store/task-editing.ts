import type { PrintTask } from '../../shared/records/print-task'
import { getOrderAbandon } from '../order/order-abandon'

const MAX_TRIES = 3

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
 * on disk, or the disk has refused it again and again; never fails.
 */
export async function reportAbandoned(task: PrintTask): Promise<void> {
  if (task.status && task.status !== 'received' && task.status !== 'processing') return
  try {
    const outbox = getOrderAbandon()
    outbox.addAbandon(task.order_id, 'manual_remove', task.order_sn || '')
    outbox.flushPending().catch(() => {})
    // One call is one try at the disk, and none when all is written.
    for (let tries = 0; tries < MAX_TRIES; tries++) await outbox.saved()
  } catch (error) {
    console.error('[UnifiedQueueManager] The cloud was not told of a removed task:', error)
  }
}
