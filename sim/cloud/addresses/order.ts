/*
 * Takes what the terminal reports about its work: the progress of single order items and orders it
 * has given up. The rules are built once from shared fields, and a report has to pass them before
 * reportItem or closeOrder changes the shop.
 */
import {
  anyText,
  count,
  id,
  isoTime,
  listOf,
  oneOf,
  optional,
  orNull,
  record,
  text,
} from '../forms'
import { closeOrder, reportItem } from '../orders/kept-orders'
import { malformed, ok, type Reply, refused } from '../replies'
import type { Addresses } from '.'

const item = {
  order_item_id: id,
  order_id: id,
  order_sn: orNull(id),
  status: oneOf('processing', 'completed', 'failed'),
  error_message: orNull(anyText),
  error_type: orNull(anyText),
  error_code: orNull(id),
  retry_count: count,
}
const started = record({ ...item, print_started_time: isoTime })
const ended = record({
  ...item,
  print_completed_time: isoTime,
  print_duration: optional(count),
  print_error_log: optional(text),
})

const abandoned = record({
  orders: listOf(
    record({
      order_id: id,
      terminal_id: anyText,
      reason: text,
      timestamp: isoTime,
      retries: count,
    }),
  ),
  terminal_id: anyText,
  device_id: anyText,
  retries: count,
})

const unknownItem: Reply = {
  ...refused('订单项不存在', { code: 404 }),
  note: 'the cloud sent no such order item',
}

export const order: Addresses = {
  'POST /order/order-item/update-status': ({ shop, body }) => {
    // 'processing' needs a start time; every other status is held to the rules for an ended item,
    // which need a completion time and turn down a status outside the three known ones.
    const wrong = (body.status === 'processing' ? started : ended)(body)
    if (wrong) return malformed(wrong)
    const state = reportItem(shop, body)
    if (!state) return unknownItem
    return ok({ order_id: body.order_id, ...state })
  },

  /** The terminal looks at the status alone: an envelope that refuses would count as delivered. */
  'POST /order/order/order-abandon-batch': ({ shop, body }) => {
    const wrong = abandoned(body)
    if (wrong) return malformed(wrong)
    // The whole batch has passed the rules by now, which the cast relies on. One malformed entry
    // therefore leaves all orders of the batch as they were.
    for (const { order_id, reason } of body.orders as { order_id: unknown; reason: string }[]) {
      closeOrder(shop, order_id, reason)
    }
    return ok()
  },
}
