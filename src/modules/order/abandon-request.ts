import { callCloud } from '../../shared/api-client'
import type { AbandonEntry } from '../../shared/records/abandon-entry'

const API_PATH = '/order/order/order-abandon-batch'

/** Gives the text of the failure; none when the cloud has the batch, which its status alone tells. */
export async function sendAbandonBatch(
  batch: AbandonEntry[],
  terminalId: string,
  deviceId: string,
): Promise<string | undefined> {
  const orders = batch.map(({ order_id, terminal_id, reason, timestamp, retries }) => ({
    order_id,
    terminal_id,
    reason,
    timestamp,
    retries: retries ?? 0,
  }))
  const answer = await callCloud(API_PATH, {
    orders,
    terminal_id: terminalId,
    device_id: deviceId,
    retries: Math.max(...orders.map((order) => order.retries)),
  })
  if (!answer.success && answer.status === undefined) return answer.error
  const isTaken = answer.status && answer.status >= 200 && answer.status < 300
  return isTaken ? undefined : `HTTP ${answer.status}`
}
