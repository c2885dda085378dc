import { notBuilt } from '../shared/not-built'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'

/** Tells the page what has come, and wakes the printers. */
export const pageNotices = {
  notifyFrontendOrderAdded(
    this: Client,
    ...args: [orderId: CloudId | undefined, orderData: OrderData]
  ): void {
    notBuilt('notifyFrontendOrderAdded', args)
  },
  notifyQueueUpdate(this: Client): void {
    notBuilt('notifyQueueUpdate')
  },
  flushQueueUpdateNotify(this: Client): void {
    notBuilt('flushQueueUpdateNotify')
  },
  triggerAutoPrintQueueProcessing(this: Client): void {
    notBuilt('triggerAutoPrintQueueProcessing')
  },
}
