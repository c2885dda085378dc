import { ownTurn } from '../modules/order/own-turn'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { itemIdsOf } from './item-ids'
import { isLinkOpen, sendFrame } from './send-frame'

interface ItemState {
  error_message?: string | null
  error_type?: string | null
  retry_count?: number
}

/** An order can have thousands of items, and the program has others to serve. */
const ITEMS_AT_A_TIME = 100

/** What the order server hears of an order's items: `src/modules/order/README.md` tells what it makes of that. */
export const confirmations = {
  sendOrderReceivedConfirmation(this: Client, orderId: CloudId, orderData: OrderData): void {
    if (!isLinkOpen(this)) {
      this.addPendingConfirmation(orderId, orderData)
      return
    }
    const ids = itemIdsOf(orderData)
    void confirm(this, orderId, orderData, ids)
    if (!ids.length) {
      console.error(`[订单接收确认] 订单 ${orderId} 没有找到订单项ID，无法发送接收确认！`)
    }
  },

  sendUpdateOrderItemStatus(
    this: Client,
    orderItemId: CloudId,
    orderId: CloudId,
    status: string,
    { error_message, error_type, retry_count }: ItemState = {},
  ): void {
    sendFrame(this, {
      type: 'update_order_item_status',
      order_item_id: orderItemId,
      order_id: orderId,
      status,
      error_message: error_message || null,
      error_type: error_type || null,
      retry_count: retry_count || 0,
      timestamp: Date.now(),
    })
  },

  /** An order that waits already keeps its place. */
  addPendingConfirmation(this: Client, orderId: CloudId, orderData: OrderData): void {
    if (!orderId || !orderData) return
    const waiting = this.pendingConfirmations.find((entry) => entry.orderId === orderId)
    if (waiting) waiting.orderData = orderData
    else this.pendingConfirmations.push({ orderId, orderData })
    if (this.pendingConfirmations.length > this.maxPendingConfirmations) {
      this.pendingConfirmations.shift()
    }
  },

  processPendingConfirmations(this: Client): void {
    if (!isLinkOpen(this)) return
    for (const { orderId, orderData } of this.pendingConfirmations.splice(0)) {
      this.sendOrderReceivedConfirmation(orderId, orderData)
    }
  },
}

/** by link: the orders whose receipts are going out */
const underWay = new WeakMap<object, Set<string>>()

/** All items over the same link, or the whole order waits for the next one. */
async function confirm(client: Client, orderId: CloudId, order: OrderData, ids: CloudId[]) {
  const ws = client.ws as object
  const orders = underWay.get(ws) ?? new Set()
  const name = [orderId, order.group_id].join()
  if (orders.has(name)) return
  underWay.set(ws, orders.add(name))
  for (const [index, id] of ids.entries()) {
    if (index && index % ITEMS_AT_A_TIME === 0) await ownTurn()
    if (!isLinkOpen(client) || client.ws !== ws)
      return client.addPendingConfirmation(orderId, order)
    client.sendUpdateOrderItemStatus(id, orderId, 'received')
  }
  orders.delete(name)
}
