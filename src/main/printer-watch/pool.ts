import type { PrinterWatch } from '.'
import type { HelperPrinterStatus, PrinterPoolEntry } from './types'

/** The printers' last known states, as the helper's reports leave them. */
export const pool = {
  _takeStatus(this: PrinterWatch, report: HelperPrinterStatus): void {
    if (this._holdsBack(report)) return
    this._enter(report)
    this._tellStatus(report.name)
  },

  _takeSnapshot(this: PrinterWatch, printers: HelperPrinterStatus[]): void {
    for (const report of printers) this._enter(report)
    this.emit('snapshot', printers)
  },

  _takeHostProbe(this: PrinterWatch, host: string, reachable: boolean, ports: unknown[]): void {
    const probe = { reachable, ports, updatedAt: Date.now() }
    this.hostProbes.set(host, probe)
    this.emit('probe_result', { host, ...probe })
  },

  _enter(this: PrinterWatch, report: HelperPrinterStatus): void {
    this.printerStates.set(report.name, {
      state: report.state,
      errorType: report.errorType || '',
      errorDetail: report.errorDetail || '',
      statusBits: report.statusBits || 0,
      attributes: report.attributes || 0,
      offlineKind: report.offlineKind || '',
      jobs: report.jobs || 0,
      portName: report.portName || '',
      serverName: report.serverName || '',
      source: 'watch_pool',
      updatedAt: Date.now(),
    })
    this._watchSet.add(report.name)
  },

  /** Changes what is known of a printer; without changes it is only as good as new. */
  _refresh(this: PrinterWatch, name: string, changes: Partial<PrinterPoolEntry> = {}): void {
    const entry = this.printerStates.get(name)
    if (entry) this.printerStates.set(name, { ...entry, ...changes, updatedAt: Date.now() })
  },

  _tellStatus(this: PrinterWatch, name: string): void {
    const entry = this.printerStates.get(name)
    if (entry) this.emit('printer_status', { name, ...entry })
  },

  /** Nothing that an earlier helper said holds for the next one. */
  _forgetPool(this: PrinterWatch): void {
    this.printerStates.clear()
    this.hostProbes.clear()
    this._wmiOverrides.clear()
    this._wmiOverrideLogAt.clear()
  },
}
