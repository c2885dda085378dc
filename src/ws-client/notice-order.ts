import { idText } from '../shared/checked-values'
import type { CloudId } from '../shared/records/cloud'
import type { Frame } from './types'

/** The order that a notice is about. */
export interface NoticeOrder {
  /** as text, empty when the notice does not give it */
  id: string
  sn: string
  /** as the notice gives them */
  given: { order_sn?: CloudId; order_id?: CloudId }
}

/** Undefined, and a word about it, when the notice names no order. */
export function orderOf(notice: Frame, tag: string): NoticeOrder | undefined {
  const { order_id, order_sn } = notice as NoticeOrder['given']
  const order = { id: idText(order_id), sn: idText(order_sn), given: { order_sn, order_id } }
  if (order.id || order.sn) return order
  console.warn(`[${tag}] 消息缺少order_id和order_sn，无法处理`)
  return undefined
}

export const inWords = ({ id, sn }: NoticeOrder) => `order_id=${id}, order_sn=${sn}`
