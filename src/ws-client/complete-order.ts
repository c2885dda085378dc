import { matchOrderItem } from '../modules/order/order-match'
import type { UnifiedQueueManager } from '../modules/unified-queue-manager'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { NoticeOrder } from './notice-order'
import { untilStored } from './until-stored'

/** Moves what is not printed of an order to the successful records; gives how many entries that were. */
export async function completeOrder(client: Client, { id, sn }: NoticeOrder) {
  const { queueManager: store } = client
  if (!store) throw new Error('there is no task store')
  let count = 0
  await untilStored(client, async () => {
    const { failed, partial } = store.getRecords()
    const entries = [store.queue, failed, partial]
      .flat()
      .filter((entry) => matchOrderItem(entry, id, sn))
    // When the disk has refused the move, there is nothing left to move at the next try.
    count = Math.max(count, entries.length)
    const completion = {
      status: 'completed',
      completed_reason: 'store_complete',
      completed_at: Date.now(),
    } as const
    const moves = entries.map((entry) => ({
      entry: { ...entry, ...completion },
      list: 'success' as const,
    }))
    await (moves.length ? store.archiveAll(moves) : rewrite(store))
  })
  return count
}

/** Asks a store that may refuse, or may be behind with its files. */
const rewrite = (store: UnifiedQueueManager) =>
  Promise.all([store.changeQueue(() => {}), store.changeRecords(() => {})])
