import { getLocalLogger, LOG_ACTIONS } from '../../modules/base/local-logger'
import type { LogAction } from '../../modules/base/log-actions'
import type { PrinterWatch } from '.'

const PAUSE_MS = 60_000

export const log = {
  /** One line for the console and the operation log. */
  _log(
    this: PrinterWatch,
    scene: string,
    fields: Record<string, unknown> = {},
    action: LogAction = LOG_ACTIONS.GATE_PROBE,
  ): void {
    const details = Object.keys(fields).length ? [JSON.stringify(fields)] : []
    console.log('[PrinterWatch]', scene, ...details)
    getLocalLogger().warn(action, { scene, ...fields })
  },

  /** A reader had to decide without the pool. Told once a minute for each printer and reason. */
  recordFallback(this: PrinterWatch, printer: string, reason: string): void {
    const key = `${printer}|${reason}`
    const last = this._fallbackThrottle.get(key)
    if (last !== undefined && Date.now() - last < PAUSE_MS) return
    this._fallbackThrottle.set(key, Date.now())
    this._log('watch_fallback', { printer, reason }, LOG_ACTIONS.PRINTER_PROBE_FAILED)
  },
}
