import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'

/** A JSON message of the order link. */
export type Frame = { type?: string; order_id?: CloudId } & Record<string, unknown>

/** An order whose receipt could not be confirmed while the link was down. */
export interface PendingConfirmation {
  orderId: CloudId
  orderData: OrderData
}

export interface InsertionResult {
  addedCount: number
  skippedCount: number
}
