import { getLocalLogger, LOG_ACTIONS } from '../base/local-logger'
import { printerKey } from '../windows-common-utils/caches'
import type { PrinterRecord } from '../windows-common-utils/types'
import type { PrinterHealthChecker } from '.'
import type { ProbeResult, ProbeStatus, SampleRecords } from './types'

/** By DetectedErrorState; the states below are no fault, or an unknown one. */
const FAULTS: Record<number, string> = {
  3: '纸张不足',
  4: '缺纸',
  5: '墨粉不足',
  6: '无墨粉',
  7: '盖子打开',
  8: '卡纸',
  9: '脱机',
  10: '需要服务',
  11: '输出纸盒已满',
}
const UNKNOWN_FAULT = 1
const NO_FAULT = 2

/** By PrinterStatus; the codes that are missing say nothing sure. */
const CODES: Record<number, [status: ProbeStatus, type: string, message: string]> = {
  3: ['normal', 'idle', '空闲'],
  4: ['normal', 'printing', '打印中'],
  5: ['normal', 'warming_up', '预热中'],
  6: ['error', 'stopped', '停止打印'],
  7: ['offline', 'offline', '脱机'],
}

/** Of shared printers, so many readings are kept in the operation log. */
const LOGGED_SHARE = 0.1

/** What Windows' record of a printer makes of its state. */
export const statusVerdicts = {
  _judgeLocal(
    this: PrinterHealthChecker,
    printerName: string,
    record: PrinterRecord,
    samples: SampleRecords,
  ): ProbeResult {
    const confirm = (found: ProbeResult) =>
      this._applyStatusConfirmation(printerName, found, samples)
    const errorState = errorStateOf(record)
    const fault = FAULTS[errorState]
    const code = textOf(record.PrinterStatus)
    if (isSet(record.WorkOffline)) return confirm(verdict('offline', 'offline', '打印机脱机'))
    if (errorState === UNKNOWN_FAULT) {
      const message = '硬件状态不确定(ERRSTATE:1)，需多次探测确认'
      this._log('warn', `打印机"${printerName}"${message}`)
      return confirm(verdict('pending_normal', 'detected_error_other', message))
    }
    if (fault) {
      this._log('warn', `打印机"${printerName}"硬件异常:`, fault)
      return verdict('error', 'hardware_error', fault)
    }
    if (!code) {
      const answer = JSON.stringify(record).slice(0, 200)
      this._log('warn', `打印机"${printerName}"的状态无法解析:`, answer)
      return verdict('unknown', 'parse_error', '快通道输出无法解析')
    }
    const found = this._parseWmiPrinterStatus(Number.parseInt(code, 10), errorState)
    if (found.status !== 'error' && found.status !== 'unknown') return confirm(found)
    samples.delete(printerKey(printerName))
    return found
  },

  _judgeShared(
    this: PrinterHealthChecker,
    printerName: string,
    record: PrinterRecord,
    samples: SampleRecords,
  ): ProbeResult {
    const found = this._getLocalSharedPrinterStatus(
      printerName,
      textOf(record.WorkOffline),
      textOf(record.PrinterStatus),
      errorStateOf(record),
    )
    // A fault is sure at once, and a failed reading has to be told from a state that nobody knows.
    const isFinal = found.status === 'error' || found.details.type === 'local_shared_parse_error'
    if (!isFinal) return this._applyStatusConfirmation(printerName, found, samples)
    samples.delete(printerKey(printerName))
    return found
  },

  /** A printer of another PC that answers. */
  _getLocalSharedPrinterStatus(
    this: PrinterHealthChecker,
    printer: string,
    workOffline: string | undefined,
    wmiStatus: string | undefined,
    errState: number,
  ): ProbeResult {
    if (Math.random() < LOGGED_SHARE) {
      const texts = { workOffline: workOffline || 'null', wmiStatus: wmiStatus || 'null' }
      getLocalLogger().warn(LOG_ACTIONS.GATE_PROBE, { printer, ...texts, errState })
    }
    if (isSet(workOffline)) {
      this._log('warn', `共享打印机"${printer}"已设为脱机`)
      return verdict('offline', 'offline', '打印机已脱机，请检查打印机电源及与主机的连接')
    }
    const fault = FAULTS[errState]
    if (fault) return verdict('error', 'hardware_error', fault)
    if (wmiStatus) return this._parseWmiPrinterStatus(Number.parseInt(wmiStatus, 10), errState)
    return verdict('unknown', 'local_shared_parse_error', '本地共享打印机状态无法解析')
  },

  _parseWmiPrinterStatus(
    this: PrinterHealthChecker,
    code: number,
    errState = NO_FAULT,
  ): ProbeResult {
    const known = CODES[code]
    if (known) return verdict(...known)
    if (code === 1 && errState === NO_FAULT) {
      return verdict('normal', 'other_no_error', '其他状态但硬件无错误')
    }
    if (code === 1) {
      const readings = `STATUS:1+ERRSTATE:${errState}`
      const message = `WMI状态不确定(${readings})，需多次探测确认`
      return verdict('pending_normal', 'wmi_other_with_error', message)
    }
    if (code === 0 || code === 2) {
      const message = `WMI状态未知(代码${code})，需多次探测确认`
      return verdict('pending_normal', 'wmi_unknown', message)
    }
    return verdict('unknown', 'unknown_status', `状态码: ${code}`)
  },
}

const verdict = (status: ProbeStatus, type: string, message: string): ProbeResult => ({
  status,
  details: { type, message },
})

/** The script host gives texts, PowerShell numbers, flags and nulls. */
export const textOf = (value: unknown) => String(value ?? '')
export const isSet = (value: unknown) => textOf(value).toLowerCase() === 'true'

const errorStateOf = (record: PrinterRecord) =>
  Number.parseInt(textOf(record.DetectedErrorState), 10) || 0
