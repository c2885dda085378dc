import { isOlder } from '../../shared/recent'
import type { PrinterWatch } from '.'
import type { HostProbeEntry, PrinterPoolReading } from './types'

const STATE_STALE_MS = 30 * 60_000
const HOST_STALE_MS = 3 * STATE_STALE_MS
const FRESH_POOL_MAX_AGE_MS = 1000
/** So long a reader waits for the helper. */
const ANSWER_LIMIT_MS = 500

/** How the rest of the program reads the pool. Without a helper it reads what there is. */
export const readers = {
  /** True when a printer was new to it. Waits a moment for the first states. */
  async ensureWatch(this: PrinterWatch, printerNames: string[]): Promise<boolean> {
    if (!this.isWatchSourceEnabled() || !this.proc) return false
    const names = [...new Set(printerNames.map((name) => name.trim()).filter(Boolean))]
    const isNew = names.some((name) => !this._watchSet.has(name))
    if (isNew) this.watch([...this._watchSet, ...names])
    // Also those that another reader has just asked for.
    await this._reportsOf(names.filter((name) => !this.printerStates.has(name)))
    return isNew
  },

  /** Has the helper look at a printer now. False when it does not answer in time. */
  async probeNow(
    this: PrinterWatch,
    printerName: string,
    limit = ANSWER_LIMIT_MS,
  ): Promise<boolean> {
    const printer = printerName.trim()
    if (!printer || !this._send({ cmd: 'probe', printer })) return false
    return this._reportsOf([printer], limit)
  },

  /** Whether a report of each of these printers came in time. */
  _reportsOf(this: PrinterWatch, names: string[], limit = ANSWER_LIMIT_MS): Promise<boolean> {
    const awaited = new Set(names)
    if (!awaited.size) return Promise.resolve(true)
    return new Promise((resolve) => {
      const end = (isComplete: boolean) => {
        clearTimeout(timer)
        this.off('printer_status', strike)
        resolve(isComplete)
      }
      const strike = ({ name }: { name: string }) => {
        if (awaited.delete(name) && !awaited.size) end(true)
      }
      const timer = setTimeout(end, limit, false)
      this.on('printer_status', strike)
    })
  },

  getPrinterState(this: PrinterWatch, printerName: string): PrinterPoolReading | null {
    const entry = this.printerStates.get(printerName)
    return entry ? { ...entry, stale: isOlder(entry.updatedAt, STATE_STALE_MS) } : null
  },

  /** Has the printer looked at again when its state is older than a second. */
  async getFreshPrinterState(
    this: PrinterWatch,
    printerName: string,
  ): Promise<PrinterPoolReading | null> {
    const updatedAt = this.printerStates.get(printerName)?.updatedAt ?? 0
    if (isOlder(updatedAt, FRESH_POOL_MAX_AGE_MS)) await this.probeNow(printerName)
    return this.getPrinterState(printerName)
  },

  /** Nobody calls it yet. */
  getHostProbe(this: PrinterWatch, host: string): (HostProbeEntry & { stale: boolean }) | null {
    const probe = this.hostProbes.get(host)
    return probe ? { ...probe, stale: isOlder(probe.updatedAt, HOST_STALE_MS) } : null
  },
}
