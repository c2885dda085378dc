export type PrinterPoolState = 'normal' | 'offline' | 'error' | 'unknown'
export type HelperErrorType = '' | 'offline' | 'host_unreachable' | 'hardware_error'

/** One printer as the watch helper reports it. Fields of value 0 or without text may be absent. */
export interface HelperPrinterStatus {
  name: string
  state: PrinterPoolState
  errorType?: HelperErrorType
  /** what is wrong with the hardware, such as `no_paper` */
  errorDetail?: string
  /** the spooler's status and attribute masks */
  statusBits?: number
  attributes?: number
  offlineKind?: string
  jobs?: number
  portName?: string
  serverName?: string
}

/** A printer's last known state. */
export interface PrinterPoolEntry extends Required<Omit<HelperPrinterStatus, 'name'>> {
  source: 'watch_pool' | 'wmi_recover' | 'wmi_recover_reverted' | 'wmi_recover_suspended'
  /** milliseconds */
  updatedAt: number
}

/** What readers get: nobody has heard of a stale one for half an hour. */
export type PrinterPoolReading = PrinterPoolEntry & { stale: boolean }

/** Whether the helper reaches the PC or printer that a queue leads to. */
export interface HostProbeEntry {
  reachable: boolean
  ports: unknown[]
  /** milliseconds */
  updatedAt: number
}

export type HelperCommand =
  | { cmd: 'watch'; printers: string[] }
  | { cmd: 'probe'; printer: string }
  | { cmd: 'snapshot' | 'stop' }

/** What the client tells its listeners. */
export interface WatchEvents {
  ready: []
  printer_status: [status: Partial<PrinterPoolEntry> & Pick<HelperPrinterStatus, 'name' | 'state'>]
  device_arrived: [deviceId: unknown]
  device_removed: [deviceId: unknown]
  probe_result: [result: HostProbeEntry & { host: string }]
  snapshot: [printers: HelperPrinterStatus[]]
  degraded: [reason: { reason: 'crash_loop'; count: number }]
}
