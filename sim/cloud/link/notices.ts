/*
 * Turns a back-office action on an order, or new opening hours, into the frames that tell the
 * terminal, and changes the shop's data on the way. An order is a list of groups, each with its
 * own message; the first one supplies the device and the ids that the notices carry. Nothing is
 * sent from here: the caller gets the frames and has to pass them on in their order.
 */
import { closeOrder, dataOf, groupsOf } from '../orders/kept-orders'
import type { Frame, Order, Shop, Store } from '../shop'

/** What the shop's back office can do with an order that went to a terminal. */
export const orderActions = {
  again: 'Send again',
  cancel: 'Cancel',
  complete: 'Complete',
  reprint: 'Reprint',
  'withdraw-reprint': 'Withdraw reprint',
} as const

export type OrderAction = keyof typeof orderActions

/** Does it, and gives the frames that tell the terminal of it. */
export function actOnOrder(shop: Shop, orderId: unknown, action: OrderAction, reason = '') {
  const groups = groupsOf(shop, orderId)
  const [first] = groups
  if (!first) throw new Error(`no order ${orderId} was sent`)
  // Own keys only, so a name such as toString is refused too. The check stands before act, which
  // may close the order.
  if (!Object.hasOwn(orderActions, action)) {
    throw new Error(`"action" must be one of: ${Object.keys(orderActions).join(', ')}`)
  }
  const frames = act(shop, first, groups, action, reason)
  return { device: first.device_unique_id, frames }
}

function act(
  shop: Shop,
  { order_id, message }: Order,
  groups: Order[],
  action: OrderAction,
  reason: string,
): Frame[] {
  const timestamp = new Date().toISOString()
  const order = { order_id, order_sn: dataOf(message).order_sn, timestamp }
  switch (action) {
    // Open groups give back their message as it is, old time included; a closed one gives a copy,
    // so the kept message does not change.
    case 'again':
      // What was taken back is ordered anew.
      return groups.map(({ closed, message }) => (closed ? { ...message, timestamp } : message))
    case 'cancel':
      closeOrder(shop, order_id, 'cancelled')
      return [{ type: 'cancel_print_order', ...order, reason }]
    case 'complete':
      closeOrder(shop, order_id, 'completed in the shop')
      return [{ type: 'complete_print_order', ...order, reason }]
    // An order of two groups gives three frames: the notice, then a reprint_order for each group.
    // The new type and time stand after the spread because they must replace those of the message.
    case 'reprint':
      return [
        { type: 'reprint_receive', action_type: 'reprint_receive', ...order },
        ...groups.map(({ message }) => ({
          ...message,
          type: 'reprint_order',
          timestamp,
          order_data: { ...dataOf(message), is_reprint: true },
        })),
      ]
    case 'withdraw-reprint':
      closeOrder(shop, order_id, 'reprint withdrawn')
      return [{ type: 'reprint_cancel', action_type: 'reprint_cancel', ...order }]
  }
}

export type Hours = Partial<Pick<Store, 'business_hours_mode' | 'business_hours'>>

/** Sets when the shop of a device takes orders, and gives the notice of it. */
export function setHours(shop: Shop, device: string, hours: Hours, reason = ''): Frame {
  const terminal = shop.terminals.find(({ device_unique_id }) => device_unique_id === device)
  const store = shop.stores.find(({ store_id }) => store_id === terminal?.store_id)
  // Overwrites just the members that hours has, so the frame below reads both back from the store
  // to tell the whole state. Without a known store nothing changes, and both are undefined in the
  // frame.
  if (store) Object.assign(store, hours)
  return {
    type: 'store_status_change',
    is_open: hours.business_hours_mode !== 3,
    reason,
    business_hours_mode: store?.business_hours_mode,
    business_hours: store?.business_hours,
    timestamp: new Date().toISOString(),
    device_unique_id: device,
  }
}
