import { isCloudId, isRecord } from '../shared/checked-values'
import type { OrderData, OrderMessage } from '../shared/records/order-data'
import type { SoundMessage } from './known-order'

const IDS = ['id', 'order_id', 'order_no', 'order_sn', 'group_id', 'order_item_id']
const TEXTS = [
  'target_printer',
  'target_printer_alias',
  'pickup_code_url',
  'cover_pdf_url',
  'file_path',
  'file_name',
]

export const isOrderMessage = (frame: unknown): frame is OrderMessage =>
  isRecord(frame) && (frame.type === 'new_print_order' || frame.type === 'reprint_order')

/** The frame with ids and texts where everybody expects them. Nothing when it names no order. */
export function soundMessage(message: OrderMessage): SoundMessage | undefined {
  const { order_id, order_data } = message
  if (!isCloudId(order_id)) return void console.error('[handleNewPrintOrder] 消息缺少order_id')
  if (!isRecord(order_data)) {
    console.warn('[handleNewPrintOrder] 消息缺少order_data，使用空对象')
  }
  return { ...message, order_id, order_data: isRecord(order_data) ? soundOrder(order_data) : {} }
}

/** What has another form counts as missing. */
function soundOrder(received: OrderData): OrderData {
  const order = { ...received }
  for (const name of IDS) {
    if (!['string', 'number'].includes(typeof order[name])) delete order[name]
  }
  for (const name of TEXTS) {
    if (typeof order[name] === 'number') order[name] = String(order[name])
    else if (typeof order[name] !== 'string') delete order[name]
  }
  return order
}
