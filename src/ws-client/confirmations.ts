import { notBuilt } from '../shared/not-built'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'

/** Receipts, an order item each; kept while the link is down. */
export const confirmations = {
  sendOrderReceivedConfirmation(
    this: Client,
    ...args: [orderId: CloudId | undefined, orderData: OrderData]
  ): void {
    notBuilt('sendOrderReceivedConfirmation', args)
  },
  processPendingConfirmations(this: Client): void {
    notBuilt('processPendingConfirmations')
  },
}
