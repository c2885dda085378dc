import type { MainEvents } from '../shared/bridge/events'
import { isRecord } from '../shared/checked-values'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { Frame } from './types'

/** Answers of the server that only the page is interested in. */
export const serverAnswers = {
  handleUpdateOrderItemStatusResponse(this: Client, frame: Frame): void {
    const data = readAnswer(frame)
    if (!data?.order_status) return
    const { order_id, order_status, order_status_text } = data
    const update = { order_id, order_status, order_status_text }
    this.dispatchEvent('order-status-updated', update as MainEvents['order-status-updated'])
  },

  handleCheckPickupCodeStatusResponse(this: Client, frame: Frame): void {
    const data = readAnswer(frame)
    if (!data) return
    const { order_id, has_pickup_code, pickup_code_url, pickup_code_local_path } = data
    const code = { order_id, has_pickup_code, pickup_code_url, pickup_code_local_path }
    this.dispatchEvent(
      'pickup-code-status-checked',
      code as MainEvents['pickup-code-status-checked'],
    )
  },
}

function readAnswer({ type, success, message, data }: Frame) {
  if (success === true && isRecord(data)) return data
  console.error(`[WebSocket] ${type}:`, message || 'the answer has no data')
  return undefined
}
