import type { CloudId, MobilePrinter, PhotoPrinter, TerminalInfo } from '../../shared/records/cloud'

export type ProbeStatus = 'normal' | 'offline' | 'error' | 'pending_normal' | 'unknown'

/** A printer's state as the probe decides it. */
export interface ProbeResult {
  status: ProbeStatus
  details: {
    /** which rule decided, such as `host_unreachable` */
    type: string
    /** for the operator and the cloud */
    message?: string
    [reading: string]: unknown
  }
}

/** How patiently the print gate probes. */
export interface GateProbeConfig {
  stateConfirmMinSamples: number
  stateConfirmProbeDelayMs: number
  offlineRetryCount: number
  offlineRetryDelayMs: number
}

/** The readings of one printer that are still to agree. */
export interface StatusSamples {
  samples: { timestamp: number; status: ProbeStatus }[]
  firstSampleAt: number
}

/** By printer, see `printerKey`. */
export type SampleRecords = Map<string, StatusSamples>

export interface PrinterHealthReportEntry {
  name: string
  printer_id: CloudId | undefined
  db_type: 'mobile' | 'photo'
  /** both only of unavailable printers */
  error_type?: string
  error_message?: string
}

export interface PrinterHealthReport {
  offline: PrinterHealthReportEntry[]
  online: PrinterHealthReportEntry[]
}

/** A printer of the store, marked with the list it comes from. */
export type StorePrinter =
  (MobilePrinter & { _dbType: 'mobile' }) | (PhotoPrinter & { _dbType: 'photo' })

export interface SystemPrinter {
  name: string
  displayName?: string
  isDefault?: boolean
}

export type BoundTerminal = Pick<TerminalInfo, 'terminal_id' | 'tenant_id' | 'store_id'>
