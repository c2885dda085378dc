/*
 * Notes the messages meant for terminals in the shop's push list, newest first, whether or not the
 * terminal was linked. Frames of a type without an entry in `kinds` leave no trace.
 */
import type { Frame, Shop } from './shop'

/** One message that the order server had for a terminal, as the back office lists it. */
export interface PushLogEntry {
  id: number
  device_unique_id: string
  /** 1 new order, 2 cancelled, 3 complete, 5 reprint */
  push_type: number
  message_type: string
  order_id?: unknown
  order_sn?: unknown
  /** 1 it was sent, 2 the terminal was away */
  workerman_result: 1 | 2
  detail: string
  add_time: string
}

const MOST_ENTRIES = 1000

const kinds: Record<string, { push_type: number; message_type: string }> = {
  new_print_order: { push_type: 1, message_type: 'new_order' },
  cancel_print_order: { push_type: 2, message_type: 'cancel_order' },
  complete_print_order: { push_type: 3, message_type: 'complete_order' },
  reprint_order: { push_type: 5, message_type: 'reprint_order' },
  reprint_receive: { push_type: 5, message_type: 'reprint_receive' },
  reprint_cancel: { push_type: 5, message_type: 'reprint_cancel' },
}
const toldLater = ['new_order', 'cancel_order', 'complete_order', 'reprint_cancel']

export function notePush(shop: Shop, device: string, frame: Frame, isLinked: boolean) {
  const kind = kinds[frame.type]
  if (!kind) return
  const { message_type, push_type } = kind
  // For an unlinked terminal `new_print_order` is noted as `new_order_offline` with result 2,
  // while `reprint_order` keeps its plain name.
  const isLater = !isLinked && toldLater.includes(message_type)
  const data = frame.order_data as { order_sn?: unknown } | undefined
  // The front entry has the highest id, so counting on from it repeats none, even after the oldest
  // entries are cut off. An empty list starts at 1.
  shop.pushes.unshift({
    id: (shop.pushes[0]?.id ?? 0) + 1,
    device_unique_id: device,
    push_type,
    message_type: isLater ? `${message_type}_offline` : message_type,
    order_id: frame.order_id,
    order_sn: frame.order_sn ?? data?.order_sn,
    workerman_result: isLinked ? 1 : 2,
    detail: String(frame.reason ?? frame.cancel_reason ?? ''),
    add_time: new Date().toISOString(),
  })
  // Setting a greater length would add empty slots, hence the minimum.
  shop.pushes.length = Math.min(shop.pushes.length, MOST_ENTRIES)
}
