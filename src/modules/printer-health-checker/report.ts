import { callCloud } from '../../shared/api-client'
import type { PrinterHealthChecker } from '.'
import { CONFIG } from './check-times'
import { printerEntry, stateKey } from './printer-entry'
import type { PrinterHealthReport, PrinterHealthReportEntry, StorePrinter } from './types'

const NO_PRINTER = '系统未检测到任何打印机'
const OPEN = 1

/** Tells the cloud, over the order link when it is open, else over HTTP, never over both. */
export const report = {
  _reportToBackend(this: PrinterHealthChecker, report: PrinterHealthReport): void {
    if (!this._reportViaWebSocket(report)) void this._reportViaHttp(report)
  },

  _reportViaWebSocket(this: PrinterHealthChecker, printers: PrinterHealthReport): boolean {
    const { wsClient } = this
    if (!wsClient) return false
    try {
      if (!wsClient.isConnected || wsClient.ws?.readyState !== OPEN) {
        throw new Error('the order link is down')
      }
      const frame = {
        type: 'printer_health_report',
        device_unique_id: this.deviceUniqueId || wsClient.deviceUniqueId || '',
        printers,
        timestamp: new Date().toISOString(),
      }
      wsClient.ws.send(JSON.stringify(frame))
      return true
    } catch (error) {
      this._log('warn', 'the report takes the other way:', (error as Error).message)
      return false
    }
  },

  /** Never fails. A report that is lost is forgotten, so that the next pass tells the cloud again. */
  async _reportViaHttp(this: PrinterHealthChecker, printers: PrinterHealthReport): Promise<void> {
    const send = async () => {
      const timestamp = new Date().toISOString()
      const body = { device_unique_id: this.deviceUniqueId, printers, timestamp }
      const options = { timeout: CONFIG.API_TIMEOUT_MS }
      const answer = await callCloud('/print/printer/health-report', body, options)
      if (!answer.success) throw new Error(answer.error)
      const { status, body: reply } = answer
      if (status < 200 || status > 299 || reply.success !== true) {
        throw new Error(`refused with status ${status}: ${reply.message ?? ''}`)
      }
    }
    try {
      await this._withRetry(send, 2, 'health-report')
      this._log('log', 'the report is delivered')
    } catch (error) {
      this._log('error', 'the report is lost:', (error as Error).message)
      for (const entry of [...printers.offline, ...printers.online]) {
        this.lastReportedState.delete(stateKey(entry.printer_id))
      }
    }
  },

  /** For a PC on which no printer is installed. */
  async _reportAllDbPrintersOffline(
    this: PrinterHealthChecker,
    printers: StorePrinter[],
  ): Promise<void> {
    const news: PrinterHealthReportEntry[] = []
    for (const printer of printers) {
      const entry = printerEntry(printer)
      if (!entry) continue
      const key = stateKey(printer.id)
      if (this.lastReportedState.get(key) !== 'offline') {
        news.push({ ...entry, error_type: 'system_no_printer', error_message: NO_PRINTER })
      }
      this.lastReportedState.set(key, 'offline')
      this._markPrinterOffline(printer.id, NO_PRINTER)
    }
    if (news.length) this._reportToBackend({ offline: news, online: [] })
    this._watchUnavailable(news)
  },
}
