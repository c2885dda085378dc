import { notBuilt } from '../shared/not-built'
import type { OrderMessage } from '../shared/records/order-data'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { InsertionResult } from './types'

/** What becomes of each frame. */
export const messageRouter = {
  /** For an order the end of its whole intake, which fails when a file cannot be fetched. Never throws. */
  handleMessage(this: Client, ...args: [text: string]): Promise<void> | undefined {
    return notBuilt('handleMessage', args)
  },
  handleNewPrintOrder(this: Client, ...args: [message: OrderMessage]): Promise<void> {
    return notBuilt('handleNewPrintOrder', args)
  },
  addToPrintQueue(
    this: Client,
    ...args: [orderId: OrderMessage['order_id'], orderData: NonNullable<OrderMessage['order_data']>]
  ): Promise<InsertionResult> {
    return notBuilt('addToPrintQueue', args)
  },
}
