import { t } from '../../shared/messages'
import type { OrderData } from '../../shared/records/order-data'
import { entriesOf, filesOf } from '../order/file-entry'

/** What comes with a notice about an order; who sends it names things differently. */
export type NoticeData = Record<string, unknown>

const first = (data: NoticeData, names: string[]) => {
  const name = names.find((candidate) => data[candidate])
  return name && String(data[name])
}

export const memberOf = (data: NoticeData) =>
  first(data, ['member_name', 'memberName', 'nickname', 'customer_name']) ||
  t('main.notif.memberDefault')

/** What is printed of the order: its lines, else its files. Undefined when the notice tells nothing of them. */
export function itemCountOf(data: NoticeData): string | undefined {
  const order = data as OrderData
  const listed = entriesOf(order.items).length || filesOf(order).length
  return first(data, ['items_count', 'total_items']) || (listed ? String(listed) : undefined)
}

export const orderNumberOf = (data: NoticeData) =>
  first(data, ['order_no', 'order_sn', 'order_id', 'id']) || t('main.notif.unknown')

export const printerOf = (data: NoticeData) =>
  first(data, ['target_printer_alias', 'target_printer', 'printer_name', 'printer']) ||
  t('main.notif.defaultPrinter')

export const referenceOf = (data: NoticeData) =>
  first(data, ['id', 'order_id']) || t('main.notif.unknown')
