import type { PrinterWatch } from '.'
import type { HelperPrinterStatus } from './types'

const LOG_PAUSE_MS = 60_000

/** What the helper says of a printer whose record at Windows is ahead of the spooler. */
export const lateReports = {
  /** Whether a report is only the spooler's late flag. All other news ends the override. */
  _holdsBack(this: PrinterWatch, report: HelperPrinterStatus): boolean {
    const { name, state, errorType } = report
    const override = this._wmiOverrides.get(name)
    if (!override) return false
    const { hostUnreachable: isSuspended } = override
    if (state === 'normal') {
      this._releaseOverride(name, 'watch_normal')
    } else if (state === 'offline' && !isSuspended && this._downHost(name)) {
      this._releaseOverride(name, 'host_unreachable')
    } else if (
      state === 'unknown' ||
      (state === 'offline' && (isSuspended || report.offlineKind === 'work_offline'))
    ) {
      // Whoever waits for a report has one.
      this._refresh(name)
      this._tellStatus(name)
      this._logHeldBack(report)
      return true
    } else {
      this._releaseOverride(name, errorType ? `${state}/${errorType}` : state)
    }
    return false
  },

  _logHeldBack(this: PrinterWatch, { name, state, statusBits = 0 }: HelperPrinterStatus): void {
    const last = this._wmiOverrideLogAt.get(name)
    if (last !== undefined && Date.now() - last <= LOG_PAUSE_MS) return
    this._wmiOverrideLogAt.set(name, Date.now())
    const fields = { printer: name, watch_state: state, status_bits: statusBits }
    this._log('wmi_override_suppressed', fields)
  },

  _releaseOverride(this: PrinterWatch, printer: string, reason: string): void {
    const override = this._wmiOverrides.get(printer)
    if (!override) return
    this._wmiOverrides.delete(printer)
    this._wmiOverrideLogAt.delete(printer)
    const duration_ms = Date.now() - override.startedAt
    this._log('wmi_override_released', { printer, reason, duration_ms })
  },
}
