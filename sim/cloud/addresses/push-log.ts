/*
 * Lists the pushes that went to one device, narrowed by type and by day, one page at a time. Rows
 * are filtered first and cut into a page afterwards, so total counts all matches and not just the
 * page.
 */
import { anyText, count, oneOf, optional, record, text } from '../forms'
import { malformed, ok } from '../replies'
import type { Addresses } from '.'

const query = record({
  page: count,
  page_size: count,
  device_unique_id: anyText,
  push_type: optional(oneOf(1, 2, 3, 5)),
  message_type: optional(text),
  start_date: optional(text),
  end_date: optional(text),
})

/** The shop's own day of a time. */
const dayOf = (time: string) =>
  new Date(Date.parse(time) + 8 * 3_600_000).toISOString().slice(0, 10)

export const pushLog: Addresses = {
  'POST /print/order-push-log/list': ({ shop, body }) => {
    const wrong = query(body)
    if (wrong) return malformed(wrong)
    // Days are compared as text, and a bound left out gets a default that ordinary days pass.
    const { push_type, message_type, start_date = '', end_date = '9999' } = body
    // Both end days are included. A push at 17:00 UTC counts for the next day, as dayOf adds eight
    // hours.
    const rows = shop.pushes.filter(
      (row) =>
        row.device_unique_id === body.device_unique_id &&
        (push_type === undefined || row.push_type === push_type) &&
        (message_type === undefined || row.message_type === message_type) &&
        dayOf(row.add_time) >= String(start_date) &&
        dayOf(row.add_time) <= String(end_date),
    )
    // Pages count from 1: page 3 with a size of 20 starts at row 40.
    const start = (Number(body.page) - 1) * Number(body.page_size)
    return ok({ list: rows.slice(start, start + Number(body.page_size)), total: rows.length })
  },
}
