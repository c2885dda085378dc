import { callCloud } from '../../shared/api-client'
import { isRecent } from '../../shared/recent'
import type { ApiEnvelope, FileConfig } from '../../shared/records/cloud'
import type { PrinterHealthChecker } from '.'
import { CONFIG } from './check-times'
import type { BoundTerminal, StorePrinter } from './types'

/** What the cloud says of this terminal and of the printers that its store should have. */
export const dataFetch = {
  /** Null without a device id; fails when the cloud does not answer or knows no such terminal. */
  async _fetchTerminalInfo(this: PrinterHealthChecker): Promise<BoundTerminal | null> {
    if (this._terminalInfo) return this._terminalInfo
    if (!this.deviceUniqueId) {
      this._log('warn', 'there is no device id')
      return null
    }
    const device = { device_unique_id: this.deviceUniqueId }
    const ask = async () => {
      const { success, data } = await askCloud<FileConfig>('/print/file-config/get-config', device)
      if (success !== true || !data?.terminal_id) throw new Error('the terminal is not bound')
      return data
    }
    const { terminal_id, tenant_id, store_id } = await this._withRetry(ask, 3, 'get-config')
    this._terminalInfo = {
      terminal_id: String(terminal_id),
      tenant_id: String(tenant_id ?? ''),
      store_id: String(store_id ?? ''),
    }
    return this._terminalInfo
  },

  async _fetchDbPrinters(this: PrinterHealthChecker): Promise<StorePrinter[]> {
    const askedAt = Date.now()
    const isFresh = isRecent(this._dbPrintersCacheTime, this._dbPrintersCacheTTL)
    if (this._dbPrintersCache && isFresh) return this._dbPrintersCache

    const terminal = await this._fetchTerminalInfo()
    if (!terminal) return []
    const { terminal_id, store_id, tenant_id } = terminal
    const list = async <Type extends StorePrinter['_dbType']>(type: Type, address: string) => {
      const ask = () => askCloud<StorePrinter[]>(address, { terminal_id, store_id, tenant_id })
      const { success, data } = await this._withRetry(ask, 2, address).catch(
        (): ApiEnvelope<StorePrinter[]> => ({}),
      )
      const printers = success === true && Array.isArray(data) ? data : []
      return printers.map((printer) => ({ ...printer, _dbType: type }) as StorePrinter)
    }
    const lists = await Promise.all([
      list('mobile', '/print/printer/init-mobile-printer-list'),
      list('photo', '/print/photo-print/init-photo-printer-list'),
    ])
    this._dbPrintersCache = lists.flat().filter(isInUse)
    this._dbPrintersCacheTime = askedAt
    return this._dbPrintersCache
  },
}

const isInUse = ({ is_active, deleted }: StorePrinter) => is_active !== false && deleted !== 1

/** Whatever the status is, an answer in JSON counts. */
async function askCloud<Data>(address: string, body: object): Promise<ApiEnvelope<Data>> {
  const answer = await callCloud<Data>(address, body, { timeout: CONFIG.API_TIMEOUT_MS })
  if (!answer.success) throw new Error(answer.error)
  return answer.body
}
