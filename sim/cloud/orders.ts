import type { Frame, Order, Shop } from './shop'

type Fields = Record<string, unknown>

const statusTexts: Record<number, string> = {
  20: '已支付',
  30: '待打印',
  35: '部分打印完成',
  36: '打印失败',
  40: '代收货',
}

/** Keeps an order that goes to a terminal; the same group of it sent again takes its place. */
export function keepOrder(shop: Shop, device: string, message: Frame) {
  if (message.order_id === undefined) return
  const same = (order: Order) =>
    sameId(order.order_id, message.order_id) && groupOf(order.message) === groupOf(message)
  const items = itemIds(message).map((order_item_id) => ({ order_item_id, status: 'sent' }))
  const order: Order = {
    order_id: message.order_id as Order['order_id'],
    device_unique_id: device,
    items,
    message,
  }
  shop.orders = [...shop.orders.filter((other) => !same(other)), order]
}

/** An order counts as delivered when the terminal has confirmed each of its items. */
export const undelivered = (shop: Shop, device: string) =>
  shop.orders.filter(
    ({ device_unique_id, abandoned, items }) =>
      device_unique_id === device && !abandoned && items.some(({ status }) => status === 'sent'),
  )

/** Takes a terminal's report on one item and gives the state of the whole order. */
export function reportItem(shop: Shop, report: Fields) {
  const groups = shop.orders.filter(({ order_id }) => sameId(order_id, report.order_id))
  const items = groups.flatMap((order) => order.items)
  const item = items.find(({ order_item_id }) => sameId(order_item_id, report.order_item_id))
  if (item) {
    item.status = String(report.status)
    item.error_message = (report.error_message as string | null | undefined) ?? null
  }
  const order_status = orderStatus(items.map(({ status }) => status))
  return { order_status, order_status_text: statusTexts[order_status] }
}

export function abandonOrder(shop: Shop, orderId: unknown, reason: string) {
  for (const order of shop.orders) if (sameId(order.order_id, orderId)) order.abandoned = reason
}

function orderStatus(items: string[]) {
  const count = (status: string) => items.filter((item) => item === status).length
  if (items.length > 0 && count('sent') === items.length) return 20
  if (items.length === 0 || count('processing') > 0) return 30
  if (count('completed') === items.length) return 40
  if (count('failed') === items.length) return 36
  return count('completed') > 0 && count('failed') > 0 ? 35 : 30
}

/** Ids come back as number or text, whichever way they were sent. */
const sameId = (one: unknown, other: unknown) => String(one) === String(other)

const dataOf = (message: Frame) => (message.order_data ?? {}) as Fields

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
