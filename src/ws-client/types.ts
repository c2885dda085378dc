import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'

/** A JSON message of the order link. */
export type Frame = { type?: string; order_id?: CloudId } & Record<string, unknown>

/** What could not be sent while the link was down: a receipt, or a whole frame. */
export interface PendingConfirmation {
  orderId?: CloudId
  orderData?: OrderData
  timestamp: number
  rawMessage?: Frame
  messageKey?: string
}

export interface InsertionResult {
  addedCount: number
  skippedCount: number
}
