/** How one command ended. */
export type CommandResult =
  | { success: true; stdout: string; stderr: string }
  | { success: false; error: string; code?: number | string }

export interface CommandOptions {
  /** milliseconds until the command is killed */
  timeout?: number
  /** bytes that each of its streams may give */
  maxBuffer?: number
}

/** What Windows' printer class says. The script host gives every value as text, PowerShell typed ones. */
export interface PrinterRecord {
  Name?: string | null
  PrinterStatus?: string | number | null
  ExtendedPrinterStatus?: string | number | null
  DetectedErrorState?: string | number | null
  WorkOffline?: string | boolean | null
  PortName?: string | null
  ServerName?: string | null
  ShareName?: string | null
  Network?: string | boolean | null
  [property: string]: unknown
}

export type PrinterStatusQuery =
  | { success: true; data: PrinterRecord; method: 'cscript_fast' | 'win32_cim' | 'wmi_win32' }
  | { success: false; error: string; method?: 'all_failed' }

/** A printer's presence in the device layer. Not connected means: success, matched and isPhantom. */
export interface PnpStatus {
  success: boolean
  matched: boolean
  isPhantom: boolean
  status?: string
  problem?: number | null
  matchedName?: string
  /** set when the list of present devices was enough */
  via?: 'cscript'
  error?: string
}

export interface SpoolerJobEntry {
  Id: number | string
  DocumentName: string
  JobStatus: string | number
  SubmittedTime: string
  /** seconds since it was submitted */
  Age: number
}

export type PrintJobList =
  { success: true; jobs: SpoolerJobEntry[]; count: number } | { success: false; error: string }

type Failure = { success: false; error: string }

export type SpoolerServiceStatus =
  | {
      success: true
      status: 'running' | 'stopped'
      /** `state` is the service's number as text, "unknown" without one */
      details: SpoolerState
      /** what would start a stopped service */
      command: string | undefined
    }
  | Failure

interface SpoolerState {
  isRunning: boolean
  isStopped: boolean
  state: string
}

export interface SpoolerRestartResult {
  /** the service runs after it */
  success: boolean
  isRunning?: boolean
  output?: SpoolerState
  error?: string
}

/** Numbers of entries of the folder. */
export type SpoolClearResult =
  { success: true; deleted: number; failed: number; total: number } | Failure

export interface TcpProbeResult {
  /** the port took a connection */
  success: boolean
  host: string
  port: number
  open: boolean
  /** `timeout`, or the name of the socket's error */
  reason?: string
}

/** May a job go out now? A check that could not look says yes. */
export interface PrePrintVerdict {
  /** a real reading stands behind it */
  success: boolean
  hasError: boolean
  /** always the opposite of `hasError` */
  canContinue: boolean
  errorType?: 'not_connected' | 'offline' | 'hardware_error'
  errorMessage: string | null
  /** the readings behind it */
  details?: { portName?: string; [reading: string]: unknown }
}

/** A printer's state in one word, and where it comes from. */
export interface PrinterState {
  state: 'normal' | 'offline' | 'error' | 'not_connected' | 'unknown'
  message: string
  source: 'spooler' | 'pnp' | 'query_failed'
  canContinue: boolean
  details: Record<string, unknown>
}

export interface WindowsVersionInfo {
  name: 'Windows 10' | 'Windows 11' | 'Windows 11+' | 'Unsupported Windows'
  version: 10 | 11
  majorVersion: number
  minorVersion: number
  buildVersion: number
}
