import { abandonOrder, reportItem } from '../orders'
import { ok, refused } from '../replies'
import type { Addresses } from '.'

export const order: Addresses = {
  'POST /order/order-item/update-status': ({ shop, body }) =>
    ok({ order_id: body.order_id, ...reportItem(shop, body) }),

  /** The terminal looks at the status alone: an envelope that refuses would count as delivered. */
  'POST /order/order/order-abandon-batch': ({ shop, body }) => {
    if (!Array.isArray(body.orders)) return refused('缺少 orders', { status: 400 })
    for (const { order_id, reason } of body.orders) abandonOrder(shop, order_id, String(reason))
    return ok()
  },
}
