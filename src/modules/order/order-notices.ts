import { idText } from '../../shared/checked-values'
import type { CloudId } from '../../shared/records/cloud'

/** A message of the order server about one order. */
export type OrderFrame = {
  type?: string
  order_id?: CloudId
  order_sn?: CloudId
  timestamp?: string | number
} & Record<string, unknown>

const ORDERS = ['new_print_order', 'reprint_order']
/** By the notice, what it withdraws. */
const WITHDRAWN: Record<string, string[]> = {
  cancel_print_order: ORDERS,
  complete_print_order: ORDERS,
  reprint_cancel: ['reprint_order'],
}

/** Whether the notice says that the order of the other message is not to be printed any more. */
export function isWithdrawnBy(order: OrderFrame, notice: OrderFrame): boolean {
  const action = idText(notice.action_type) || idText(notice.type)
  if (!Object.hasOwn(WITHDRAWN, action) || !WITHDRAWN[action]?.includes(idText(order.type))) {
    return false
  }
  return isSameOrder(order, notice)
}

/** Whether the notice says anything about the order of the other message. */
export const isNoticeAbout = (order: OrderFrame, notice: OrderFrame): boolean =>
  !ORDERS.includes(idText(notice.type)) && isSameOrder(order, notice)

function isSameOrder(order: OrderFrame, notice: OrderFrame) {
  const data = (order.order_data ?? {}) as OrderFrame & { order_no?: CloudId }
  const isSame = (one: unknown, other: unknown) =>
    idText(one) !== '' && idText(one) === idText(other)
  return (
    isSame(notice.order_id, order.order_id) ||
    isSame(notice.order_sn, data.order_no || data.order_sn || order.order_sn)
  )
}
