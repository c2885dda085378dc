import { matchOrderItem } from '../modules/order/order-match'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { NoticeOrder } from './notice-order'

/** Moves what is not printed of an order to the successful records; gives how many entries that were. */
export async function completeOrder({ queueManager }: Client, { id, sn }: NoticeOrder) {
  if (!queueManager) throw new Error('there is no task store')
  const { failed, partial } = queueManager.getRecords()
  const entries = [queueManager.queue, failed, partial]
    .flat()
    .filter((entry) => matchOrderItem(entry, id, sn))
  const completion = {
    status: 'completed',
    completed_reason: 'store_complete',
    completed_at: Date.now(),
  } as const
  if (entries.length) {
    await queueManager.archiveAll(
      entries.map((entry) => ({ entry: { ...entry, ...completion }, list: 'success' })),
    )
  }
  return entries.length
}
