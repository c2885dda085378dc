import { isCloudId, isRecord } from '../shared/checked-values'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'

/** The items that an order names, each once; 11 and "11" are two. */
export function itemIdsOf(order: OrderData): CloudId[] {
  const lines = [...recordsIn(order.items), ...recordsIn(order.order_items)].map(
    (line) => line.order_item_id || line.id,
  )
  const files = recordsIn(order.files).map((file) => file.order_item_id || file.belong_detail_id)
  const listed = [...new Set([...lines, ...files].filter(isCloudId))]
  if (listed.length) return listed
  return [order.order_item_id || order.item_data?.order_item_id || order.id].filter(isCloudId)
}

const recordsIn = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : [])
