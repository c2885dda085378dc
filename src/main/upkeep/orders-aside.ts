import path from 'node:path'
import { isSameGroup, matchOrderItem, textOf } from '../../modules/order/order-match'
import { QueueAndRecords } from '../../modules/task-store/queue-and-records'
import type { UnifiedQueueManager } from '../../modules/unified-queue-manager'
import type { PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES } from '../../shared/records/queue-data'
import { findOrdersAside, removeAside } from './update-backup'

/**
 * Takes over the orders of data folders that had to make room for the program's own after an update. Before
 * anything prints: some of them may have been printing. What fails is left for the next time.
 */
export async function takeOverOrdersAside(store: UnifiedQueueManager): Promise<void> {
  for (const folder of findOrdersAside()) {
    try {
      const { queue, records } = readOrders(folder)
      const ended = RECORD_TYPES.flatMap((list) => records[list].map((entry) => ({ entry, list })))
      const isNew = (entry: PrintTask) => !isKnown(store, entry)
      // Told apart before either of them changes the store.
      const [tasks, moves] = [queue.filter(isNew), ended.filter(({ entry }) => isNew(entry))]
      await Promise.all([store.addTasks(tasks), store.archiveAll(moves)])
      console.warn('[Main][UpdateBackup] orders taken over:', folder, tasks.length, moves.length)
      await removeAside(folder)
    } catch (error) {
      const { message } = error as Error
      console.error('[Main][UpdateBackup] orders not taken over yet:', folder, message)
    }
  }
}

function readOrders(folder: string) {
  const [queue, records] = ['print-queue.json', 'print-records.json']
  const orders = new QueueAndRecords(path.join(folder, queue), path.join(folder, records))
  orders.load()
  if (orders.isUnread) throw new Error('another program holds them')
  // Nobody writes there any more.
  for (const file of [orders.queueFile, orders.recordsFile]) file.end()
  return orders.memory
}

/** A reprint is an order of its own; any other one may have been sent to both folders. */
function isKnown(store: UnifiedQueueManager, entry: PrintTask) {
  // Also deleted ones of which the cloud has yet to hear.
  const records = store.getRecords(() => true)
  const entries = [store.queue, ...RECORD_TYPES.map((type) => records[type])].flat()
  const isSameOrder = (known: PrintTask) =>
    matchOrderItem(known, textOf(entry.order_id), textOf(entry.order_sn)) &&
    isSameGroup(known.group_id, entry.group_id)
  return entries.some((known) => known.id === entry.id || (!entry.is_reprint && isSameOrder(known)))
}
