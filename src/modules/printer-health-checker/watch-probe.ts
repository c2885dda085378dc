import { printerWatch } from '../../main/printer-watch'
import { WindowsCommonUtils } from '../windows-common-utils'
import { printerKey } from '../windows-common-utils/caches'
import { isListed } from '../windows-common-utils/listed-printers'
import { OFFLINE } from '../windows-common-utils/verdicts'
import type { PrinterHealthChecker } from '.'
import { NOT_FOUND } from './not-found'
import type { ProbeResult, SampleRecords } from './types'

/**
 * What the watch helper says. While it is the source in force, nothing else is asked about a state; only
 * whether there is such a printer, which the helper cannot tell from a question that failed.
 */
export const watchProbe = {
  /** Null under the other source. */
  async _detectWindowsPrinterStatusViaWatch(
    this: PrinterHealthChecker,
    givenName: string,
    records?: SampleRecords,
  ): Promise<ProbeResult | null> {
    if (!printerWatch.isWatchSourceEnabled()) return null
    // As the helper's list has it.
    const printerName = givenName.trim()
    const samples = records ?? this._statusConfirmCache
    // That was the other source's finding.
    this._networkPrinters.delete(printerKey(printerName))
    const cannotTell = (reason: string, message: string): ProbeResult => {
      printerWatch.recordFallback(printerName, reason)
      return { status: 'unknown', details: { type: `watch_${reason}`, message } }
    }
    if (printerWatch.degraded) return cannotTell('degraded', 'Watch 信源降级中')
    await printerWatch.ensureWatch([printerName])
    const entry = await printerWatch.getFreshPrinterState(printerName)
    if (!entry || entry.stale || entry.state === 'unknown') {
      if ((await isListed(printerName)) === false) return NOT_FOUND
      const reason = entry ? (entry.stale ? 'stale' : 'unknown') : 'no_pool'
      return cannotTell(reason, `Watch 信源状态不可用（${reason}）`)
    }

    // The spooler calls a printer whose device is gone normal as soon as its jobs are.
    const device = await WindowsCommonUtils.getPrinterPnPStatus(printerName)
    const absent = this._refuseAbsentDevice(printerName, device, samples, '[Watch信源]')
    if (absent) return absent
    samples.delete(printerKey(printerName))

    const { state, errorType, errorDetail, statusBits, jobs, portName, serverName } = entry
    const details = { type: 'watch_pool', statusBits, jobs, portName, serverName }
    if (state === 'normal') return { status: 'normal', details }
    const offline = OFFLINE[errorType]
    if (offline) {
      return { status: 'offline', details: { ...details, type: 'offline', message: offline } }
    }
    if (errorType === 'hardware_error') {
      const fault = { type: errorType, errorDetail, message: '打印机硬件异常' }
      return { status: 'error', details: { ...details, ...fault } }
    }
    return cannotTell('unrecognized', 'Watch 信源状态无法识别')
  },
}
