import { idText } from '../../shared/checked-values'
import type { CloudId } from '../../shared/records/cloud'
import type { OrderData } from '../../shared/records/order-data'
import { isSameGroup } from './order-match'

/** A message of the order server about one order. */
export type OrderFrame = {
  type?: string
  order_id?: CloudId
  order_sn?: CloudId
  timestamp?: string | number
} & Record<string, unknown>

const ORDERS = ['new_print_order', 'reprint_order']
/** Each of them says that the order is not to be printed here any more. */
const WITHDRAWALS = ['cancel_print_order', 'complete_print_order', 'reprint_cancel']
const NOTICES = [...WITHDRAWALS, 'reprint_receive']

export const isOrder = (frame: OrderFrame) => ORDERS.includes(idText(frame.type))

/** Told of an order that is here already, or was. */
export const isOrderNotice = (frame: OrderFrame) => NOTICES.includes(idText(frame.type))

/** What a notice says; those about reprints may name it in a field of its own. */
const actionOf = ({ type, action_type }: OrderFrame) => idText(action_type) || idText(type)

/** Whether the notice says that the order of the other message is not to be printed any more. */
export const isWithdrawnBy = (order: OrderFrame, notice: OrderFrame): boolean =>
  isOrder(order) && WITHDRAWALS.includes(actionOf(notice)) && isSameOrder(order, notice)

/** Whether the other message pushes the same part of an order anew. The same push may come several times. */
export const isReplacedBy = (order: OrderFrame, newer: OrderFrame): boolean =>
  isOrder(order) &&
  isOrder(newer) &&
  idText(order.timestamp) !== idText(newer.timestamp) &&
  isSameGroup(groupOf(order), groupOf(newer)) &&
  isSameOrder(order, { order_id: newer.order_id })

const groupOf = ({ order_data }: OrderFrame) => (order_data as OrderData | undefined)?.group_id

/** Whether the notice says anything about the order of the other message. */
export const isNoticeAbout = (message: OrderFrame, notice: OrderFrame): boolean =>
  isOrderNotice(notice) && isSameOrder(message, notice)

/** Two notices that say the same of one order have the same; empty when no order is named. */
export function sayingOf(notice: OrderFrame): string {
  const order = idText(notice.order_id) || idText(notice.order_sn)
  return order && `${actionOf(notice)} ${order}`
}

function isSameOrder(message: OrderFrame, notice: OrderFrame) {
  const data = (message.order_data ?? {}) as OrderFrame & { order_no?: CloudId }
  const isSame = (one: unknown, other: unknown) =>
    idText(one) !== '' && idText(one) === idText(other)
  return (
    isSame(notice.order_id, message.order_id) ||
    isSame(notice.order_sn, data.order_no || data.order_sn || message.order_sn)
  )
}
