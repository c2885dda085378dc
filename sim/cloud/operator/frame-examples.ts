/*
 * Supplies sample frames with fixed values to the operator page, which lists them by `type` and
 * keeps each one as JSON in the value of its option. They are typed as `Frame`, so a change to
 * that type which no longer admits an example shows up in the type check.
 */
import type { Frame } from '../shop'

/**
 * Spread whole where both numbers stand at the top level of a frame. The other frames that name an
 * order write 50001 out themselves, so a new number has to be set there too.
 */
const order = { order_id: 50001, order_sn: 'P2024060150001' }
const timestamp = '2024-06-01T08:00:00.000Z'

/** One frame of each type that a terminal receives, to be changed and pushed by hand. */
export const frameExamples: Frame[] = [
  { type: 'heartbeat' },
  { type: 'heartbeat_ping', timestamp },
  { type: 'heartbeat_response', timestamp },
  { type: 'final_heartbeat_check', timestamp },
  { type: 'registration_success', is_reconnect: true, timestamp },
  { type: 'new_print_order', order_id: 50001, timestamp, order_data: { order_sn: order.order_sn } },
  { type: 'reprint_order', order_id: 50001, timestamp, order_data: { order_sn: order.order_sn } },
  { type: 'offline_messages_response', messages: [], timestamp },
  {
    type: 'update_order_item_status_response',
    success: true,
    message: '',
    data: { order_id: 50001, order_status: 40, order_status_text: '代收货' },
  },
  {
    type: 'check_pickup_code_status_response',
    success: true,
    message: '',
    data: {
      order_id: 50001,
      has_pickup_code: true,
      pickup_code_url: '',
      pickup_code_local_path: '',
    },
  },
  { type: 'cancel_print_order', ...order, reason: '顾客取消', timestamp },
  { type: 'complete_print_order', ...order, reason: '已自提', timestamp },
  { type: 'reprint_receive', action_type: 'reprint_receive', ...order, timestamp },
  { type: 'reprint_cancel', action_type: 'reprint_cancel', ...order, timestamp },
  {
    type: 'store_status_change',
    is_open: false,
    reason: '盘点',
    business_hours_mode: 3,
    business_hours: { start: '09:00', end: '18:00' },
    timestamp,
  },
]
