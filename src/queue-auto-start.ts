import { ApiClient } from './shared/api-client'
import type { ApiEnvelope, FileConfig } from './shared/records/cloud'

const QUEUE_AUTOSTART_MAX_ATTEMPTS = 3
const QUEUE_AUTOSTART_RETRY_DELAYS_MS = [2000, 5000]

/**
 * Whether the queue may print without being asked: the cloud knows the device, bound to a store that has
 * an active printer. A definite answer is final; only failures are tried again.
 */
export async function checkQueueAutoStartCondition(deviceId: string): Promise<boolean> {
  for (let attempt = 1; attempt <= QUEUE_AUTOSTART_MAX_ATTEMPTS; attempt++) {
    try {
      return await storeCanPrint(deviceId)
    } catch (error) {
      if (attempt === QUEUE_AUTOSTART_MAX_ATTEMPTS) {
        console.error('[Main] the queue stays as it is, the cloud gave no answer:', error)
        break
      }
      console.warn(`[Main] queue auto-start check, attempt ${attempt} failed:`, error)
      await new Promise((resolve) =>
        setTimeout(resolve, QUEUE_AUTOSTART_RETRY_DELAYS_MS[attempt - 1] ?? 5000),
      )
    }
  }
  return false
}

async function storeCanPrint(deviceId: string): Promise<boolean> {
  const client = new ApiClient()
  const { data: config } = await client.post<FileConfig>('/print/file-config/get-config', {
    device_unique_id: deviceId || null,
  })
  if (!config?.store_id) return false

  const ids = {
    terminal_id: String(config.terminal_id || ''),
    store_id: String(config.store_id || ''),
    tenant_id: String(config.tenant_id || ''),
  }
  let photoFailure: unknown
  const [documents, photos] = await Promise.all([
    client.post('/print/printer/init-mobile-printer-list', ids),
    client.post('/print/photo-print/init-photo-printer-list', ids).catch((error) => {
      console.warn('[Main] no list of photo printers:', error)
      photoFailure = error
      return {} as ApiEnvelope
    }),
  ])
  // Both lists are looked at: a damaged one is a failure even when the other would do.
  const mayPrint = [documents, photos].map(hasActivePrinter).some(Boolean)
  // Photo printing is optional and must not keep the documents waiting, but some shops do nothing else.
  if (!mayPrint && photoFailure) throw photoFailure
  return mayPrint
}

function hasActivePrinter({ data }: ApiEnvelope): boolean {
  const printers = data ?? []
  if (!Array.isArray(printers)) throw new Error('the cloud answered no list of printers')
  return printers.some((printer) => printer?.is_active)
}
