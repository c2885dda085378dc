import type { PrinterStatusSource } from '../../shared/records/app-config'
import { appConfig } from '../settings/config'
import type { PrinterWatch } from '.'

/** A helper that was told to end is killed before that. */
const SETTLE_MS = 1200

const isSource = (value: unknown): value is PrinterStatusSource =>
  value === 'go' || value === 'legacy'

/** Whoever starts the program with this variable wants the helper whatever happens. */
export const isHelperForced = () => process.env.PRINTER_STATUS_SOURCE === 'go'

/** Which source tells the printers' states: the helper ("go") or queries to Windows ("legacy"). */
export const source = {
  /** Worked out at every call, so a change of the settings holds for the next reader. */
  getSource(this: PrinterWatch): PrinterStatusSource {
    const wishes = [process.env.PRINTER_STATUS_SOURCE, appConfig.printer_status_source]
    return wishes.find(isSource) ?? 'legacy'
  },

  /** The source in force is the helper, whether or not it runs just now. */
  isWatchSourceEnabled(this: PrinterWatch): boolean {
    return this.getSource() === 'go'
  },

  /** Stops, and starts anew under the source that is then in force. False when this one runs already. */
  applySourceChange(this: PrinterWatch, to: PrinterStatusSource): boolean {
    const from = this._runningSource
    if (to === from) return false
    if (isSource(to)) appConfig.printer_status_source = to
    this.stop()
    this._log('source_switch', { from, to })
    this._startLater(() => {
      this._forgetPool()
      this._watchSet.clear()
      this._fallbackThrottle.clear()
      this._unusableSince = 0
      this._selfHealCount = 0
      this.start()
    })
    return true
  },

  /** Without a helper the shop goes on with the queries to Windows. */
  _fallBack(this: PrinterWatch, reason: string): void {
    if (isHelperForced()) return
    this._log('source_auto_fallback', { from: this._runningSource, to: 'legacy', reason })
    this.applySourceChange('legacy')
  },

  /** Unless `stop` comes first, which also makes one start out of two switches. */
  _startLater(this: PrinterWatch, start: () => void): void {
    this._restartTimer = setTimeout(() => {
      this.stopped = false
      this.degraded = false
      this.respawnCount = 0
      start()
    }, SETTLE_MS).unref()
  },
}
