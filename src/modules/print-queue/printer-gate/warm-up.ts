import { LOG_ACTIONS } from '../../base/local-logger'
import { logWarn } from '../../base/log-helpers'
import { getPdfWorkerHost } from '../../pdf-worker/host'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { noteProbe } from './log'

/** What an order's arrival sets going, so that its printing need not wait for it. */
export const gateWarmUp = {
  /** Has a printer looked at while the files of its order still download. Never fails. */
  async warmUpPrinterGate(this: Handler, printerName: string): Promise<void> {
    if (!printerName || printerName === 'default' || this._gateWarmups.has(printerName)) return
    this._gateWarmups.add(printerName)
    const started = Date.now()
    noteProbe('info', { scene: 'warmup_start', printer: printerName })
    try {
      getPdfWorkerHost().ensureStarted()
      await this._resolvePrinterHealthGate(printerName, '订单预热', { skipPassCache: true })
      const duration_ms = Date.now() - started
      noteProbe('info', { scene: 'warmup_done', printer: printerName, duration_ms })
    } catch (error) {
      const text = '[AutoPrintQueueHandlerV2] 门控预热失败，不影响业务，任务入口会重新探测:'
      logWarn(LOG_ACTIONS.GATE_PROBE, text, error)
      const reason = String((error as Error | undefined)?.message || error).slice(0, 120)
      noteProbe('info', { scene: 'warmup_error', printer: printerName, error: reason })
    } finally {
      this._gateWarmups.delete(printerName)
    }
  },
}
