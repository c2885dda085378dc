import { idText } from '../../shared/checked-values'
import type { CloudId } from '../../shared/records/cloud'
import type { OrderData } from '../../shared/records/order-data'
import type { PrintTask } from '../../shared/records/print-task'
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

const isReprint = ({ type }: OrderFrame) => type === 'reprint_order'

/** Told of an order that is here already, or was. */
export const isOrderNotice = (frame: OrderFrame) => NOTICES.includes(idText(frame.type))

/** What a notice says; those about reprints may name it in a field of its own. */
const actionOf = ({ type, action_type }: OrderFrame) => idText(action_type) || idText(type)

/** Whether the notice says that the order of the other message is not to be printed any more. */
export const isWithdrawnBy = (order: OrderFrame, notice: OrderFrame): boolean =>
  isOrder(order) && WITHDRAWALS.includes(actionOf(notice)) && isSameOrder(order, notice)

/**
 * Whether the other message takes the place of an order that is on its way. Nothing but another reprint does that with
 * one: the order itself may be printed, and would only be confirmed.
 */
export const isReplacedBy = (order: OrderFrame, newer: OrderFrame): boolean =>
  isPushedAnewBy(order, newer) && (!isReprint(order) || isReprint(newer))

/** Whether the order server knows nothing of the reprint any more: README.md. */
export const isOvertakenBy = (reprint: OrderFrame, newer: OrderFrame): boolean =>
  isPushedAnewBy(reprint, newer) && isReprint(reprint) && !isReprint(newer)

/** The same push may come several times. */
const isPushedAnewBy = (order: OrderFrame, newer: OrderFrame) =>
  isOrder(order) &&
  isOrder(newer) &&
  idText(order.timestamp) !== idText(newer.timestamp) &&
  isSameGroup(groupOf(order), groupOf(newer)) &&
  isSameOrder(order, { order_id: newer.order_id })

const groupOf = ({ order_data }: OrderFrame) => (order_data as OrderData | undefined)?.group_id

/** Whether the notice says anything about the order of the other message. */
export const isNoticeAbout = (message: OrderFrame, notice: OrderFrame): boolean =>
  isOrderNotice(notice) && isSameOrder(message, notice)

/** Whether a message says anything about a task or record. An order comes to each printer for itself. */
export const isAbout = (
  message: OrderFrame,
  { order_id, order_sn, order_no, group_id }: PrintTask,
) =>
  isSameOrder(message, { order_id, order_sn: order_sn || order_no }) &&
  isSameGroup(groupOf(message), group_id)

/** Whether two notices say the same of one order, which each may name in its own way. */
export const isSameSaying = (one: OrderFrame, other: OrderFrame): boolean =>
  actionOf(one) === actionOf(other) && isSameOrder(one, other)

/**
 * Whether the server's own times tell that the order was pushed after the notice was sent. That of a copy may be
 * any later one, so that the opposite proves nothing.
 */
export const isPushedAfter = (order: OrderFrame, notice: OrderFrame): boolean =>
  isOrder(order) && isSameOrder(order, notice) && isLater(order.timestamp, notice.timestamp)

/** Times of one form can be compared as texts; about others nothing is known. */
export function isLater(time: unknown, other: unknown): boolean {
  const formOf = (text: string) => text.replace(/\d/g, '0')
  const [one, two] = [idText(time), idText(other)]
  return formOf(one) === formOf(two) && one > two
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
