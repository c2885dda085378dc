import { SHARED_API_CONFIG } from '../../shared/api-client'
import type { AbandonEntry } from '../../shared/records/abandon-entry'

const API_PATH = '/order/order/order-abandon-batch'

/** Gives the text of the failure; none when the cloud has the batch. It ends in any case. */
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
  try {
    const response = await fetch(`${SHARED_API_CONFIG.BASE_URL}${API_PATH}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        orders,
        terminal_id: terminalId,
        device_id: deviceId,
        retries: Math.max(...orders.map((order) => order.retries)),
      }),
      signal: AbortSignal.timeout(SHARED_API_CONFIG.TIMEOUT),
    })
    void response.body?.cancel().catch(() => {})
    return response.ok ? undefined : `HTTP ${response.status}`
  } catch (error) {
    return (error as Error).message || String(error)
  }
}
