import { isRecent } from '../../../shared/recent'
import { LOG_ACTIONS } from '../../base/local-logger'
import { logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { GateCheckResult } from '../types'
import { isWatchSourceActive } from './offline-flag'
import { checkByQueries } from './query-check'

/** Long enough for all submissions of a task; the next task starts without it. */
const TASK_CACHE_MS = 120_000

/** The gate's question at the last moment, before a file is handed to its printer. */
export const submissionCheck = {
  async _printerGateCheck(this: Handler, printerName: string): Promise<GateCheckResult> {
    const kept = this._printerCheckCache.get(printerName)
    if (kept && !isWatchSourceActive() && isRecent(kept.timestamp, TASK_CACHE_MS)) {
      return kept.result as GateCheckResult
    }
    const result = await this._doPrinterGateCheck(printerName)
    if (!isWatchSourceActive()) {
      this._printerCheckCache.set(printerName, { result, timestamp: Date.now() })
    }
    return result
  },

  async _doPrinterGateCheck(this: Handler, printerName: string): Promise<GateCheckResult> {
    if (!this.printerHealthChecker) return checkByQueries(this, printerName)
    try {
      const decision = await this._resolvePrinterHealthGate(printerName, '提交前检查')
      if (decision.pass) return { success: true, canContinue: true, status: 'normal' }
      const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"状态异常:`
      logWarn(LOG_ACTIONS.GATE_PROBE, text, decision.errorMsg)
      // Nobody could look. That is no fault of the printer, and its order was let in already.
      if (decision.status === 'probe_failed') {
        return { success: true, canContinue: true, status: 'query_failed' }
      }
      const error = this._formatErrorMessage(printerName, decision.errorMsg)
      return { success: false, canContinue: false, status: decision.status, error }
    } catch (error) {
      const text = '[AutoPrintQueueHandlerV2] 健康检查失败，改用系统查询:'
      logWarn(LOG_ACTIONS.GATE_PROBE, text, error)
      return checkByQueries(this, printerName)
    }
  },
}
