import type { Frame, Order, Shop } from '../shop'

type Fields = Record<string, unknown>
type Item = Order['items'][number]

const statusTexts: Record<number, string> = {
  20: '已支付',
  30: '待打印',
  35: '部分打印完成',
  36: '打印失败',
  40: '代收货',
}

/**
 * Keeps an order that goes to a terminal. The same group sent anew takes its place; the same frame once
 * more changes nothing.
 */
export function keepOrder(shop: Shop, device: string, message: Frame) {
  if (message.order_id === undefined || shop.orders.some((order) => order.message === message))
    return
  const same = (order: Order) =>
    sameId(order.order_id, message.order_id) && groupOf(order.message) === groupOf(message)
  const items = itemIds(message).map((order_item_id) => ({ order_item_id, status: 'sent' }))
  const order: Order = {
    order_id: message.order_id as Order['order_id'],
    device_unique_id: device,
    sent_at: new Date().toISOString(),
    items,
    message,
  }
  shop.orders = [...shop.orders.filter((other) => !same(other)), order]
}

/** The print groups of an order, each of which went to the terminal as a frame of its own. */
export const groupsOf = (shop: Shop, orderId: unknown) =>
  shop.orders.filter(({ order_id }) => sameId(order_id, orderId))

/** An order counts as delivered when the terminal has confirmed each of its items. */
export const undelivered = (shop: Shop, device: string) =>
  shop.orders.filter(
    ({ device_unique_id, closed, items }) =>
      device_unique_id === device && !closed && items.some(({ status }) => status === 'sent'),
  )

/**
 * Takes a terminal's report on one item and gives the state of the whole order; nothing when there is
 * no such item. Items without an id of their own are numbered by the terminal: order id times 1000,
 * plus position.
 */
export function reportItem(shop: Shop, report: Fields) {
  const { order_item_id: id } = report
  const groups = groupsOf(shop, report.order_id)
  const [only = { items: [] }, ...others] = groups
  // Copying thousands of items for each report would take longer than all the rest.
  const items = others.length ? groups.flatMap((order) => order.items) : only.items
  const found = (key: unknown) => groups.flatMap((order) => itemsById(order).get(key) ?? [])[0]
  const item =
    found(id) ??
    found(String(id)) ??
    found(Number(id)) ??
    items[Number(id) - Number(report.order_id) * 1000]
  if (!item) return
  // The receipt of an order that was sent again says nothing new of an item that prints already.
  if (report.status !== 'received' || item.status === 'sent') {
    item.status = String(report.status)
    item.error_message = (report.error_message as string | null | undefined) ?? null
  }
  const order_status = orderStatus(items)
  return { order_status, order_status_text: statusTexts[order_status] }
}

export function closeOrder(shop: Shop, orderId: unknown, why: string) {
  for (const order of groupsOf(shop, orderId)) order.closed = why
}

const indexes = new WeakMap<Order['items'], Map<unknown, Item>>()

/** An order can have thousands of items, and each is reported several times. */
function itemsById({ items }: Order) {
  const index = indexes.get(items) ?? new Map(items.map((item) => [item.order_item_id, item]))
  indexes.set(items, index)
  return index
}

function orderStatus(items: Item[]) {
  const counts: Record<string, number> = {}
  for (const { status } of items) counts[status] = (counts[status] ?? 0) + 1
  const { sent = 0, processing = 0, completed = 0, failed = 0 } = counts
  if (sent === items.length) return 20
  if (processing > 0) return 30
  if (completed === items.length) return 40
  if (failed === items.length) return 36
  return completed > 0 && failed > 0 ? 35 : 30
}

/** Ids come back as number or text, whichever way they were sent. */
export const sameId = (one: unknown, other: unknown) => String(one) === String(other)

export const dataOf = (message: Frame) => (message.order_data ?? {}) as Fields

const groupOf = (message: Frame) => String(dataOf(message).group_id ?? '')

/** The ids that the terminal will confirm, wherever the order carries them. */
function itemIds(message: Frame) {
  const data = dataOf(message)
  const entries = (name: string) => (Array.isArray(data[name]) ? (data[name] as Fields[]) : [])
  const lines = [...entries('items'), ...entries('order_items')].map(
    (line) => line.order_item_id ?? line.id,
  )
  const files = entries('files').map((file) => file.order_item_id ?? file.belong_detail_id)
  const listed = [...lines, ...files].filter(Boolean)
  const single = (data.item_data as Fields | undefined)?.order_item_id ?? data.id
  const ids = listed.length ? listed : [data.order_item_id ?? single].filter(Boolean)
  return [...new Set(ids)] as (number | string)[]
}
