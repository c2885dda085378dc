import { getLocalLogger, LOG_ACTIONS } from '../base/local-logger'
import { printerKey } from '../windows-common-utils/caches'
import type { PrinterHealthChecker } from '.'
import type { ProbeResult, SampleRecords } from './types'

/** Signs that need no second look. */
const CERTAIN = ['offline', 'hardware_error', 'host_unreachable']
const UNKNOWN_ALERT_THRESHOLD = 5

/** The spooler's view lags behind the printer: a state counts when it was seen twice. */
export const statusConfirmation = {
  _applyStatusConfirmation(
    this: PrinterHealthChecker,
    printerName: string,
    { status, details }: ProbeResult,
    samples?: SampleRecords,
  ): ProbeResult {
    const records = samples ?? this._statusConfirmCache
    const now = Date.now()
    const key = printerKey(printerName)
    const answer = (verdict: ProbeResult['status'], type: string, message = details.message) => ({
      status: verdict,
      details: { ...details, type, message },
    })
    if (CERTAIN.includes(details.type) || status === 'unknown') {
      records.delete(key)
      return status === 'unknown' ? answer(status, 'unknown_detected') : { status, details }
    }

    const { samples: seen, firstSampleAt } = records.get(key) ?? { samples: [], firstSampleAt: now }
    const sample = { timestamp: now, status }
    if (now - firstSampleAt > this.STATE_CONFIRM_WINDOW_MS) {
      records.set(key, { samples: [sample], firstSampleAt: now })
      this._log('warn', `网络打印机"${printerName}"探测窗口期过期`)
      const message = '探测窗口期过期，重新开始多次探测'
      return answer('pending_normal', 'pending_confirm_window_expired', message)
    }
    seen.push(sample)
    records.set(key, { samples: seen, firstSampleAt })

    const needed = this.STATE_CONFIRM_MIN_SAMPLES
    // Those of other states in between do no harm.
    const count = seen.filter((one) => one.status === status).length
    const progress = `${count}/${needed}次${status}状态一致`
    console.log(`[PrinterHealthChecker] 网络打印机"${printerName}"多次探测:`, progress)
    if (count < needed) {
      const message = `多次探测中(${progress})，等待更多样本`
      return answer('pending_normal', 'pending_confirm_sampling', message)
    }
    records.delete(key)
    if (status === 'pending_normal') {
      this._log('warn', `网络打印机"${printerName}"多次探测仍无法确认，判定为离线`)
      const message = '多次探测确认pending_normal，判定为离线'
      return answer('offline', 'confirmed_pending_as_offline', message)
    }
    const message = `多次探测确认(${needed}次${status}状态一致)`
    return answer(status, 'confirmed_after_multi_probe', message)
  },

  /** Counts the failures of all printers in a row: together they tell of a blocked script host. */
  _reportProbeFailure(this: PrinterHealthChecker, printer: string, reason: string): void {
    const streak = ++this._unknownStreak
    if (streak < UNKNOWN_ALERT_THRESHOLD) return
    const finding = `持续失败已连续 ${streak} 次`
    const effect = '门禁处于「宁放行」失效状态'
    const advice = '若为 EPERM/超时，疑似安全软件拦截 cscript，请将「澜舟印坊」加入信任列表'
    this._log('error', `告警：打印机"${printer}"探测${finding}（${reason}），${effect}。${advice}`)
    if (streak % UNKNOWN_ALERT_THRESHOLD) return
    const message = `打印机探测${finding}，${effect}`
    getLocalLogger().error(LOG_ACTIONS.PRINTER_PROBE_FAILED, { printer, reason, streak, message })
  },
}
