import type { BrowserWindow } from 'electron'
import type { PrintQueueHandler } from '../../main/collaborators'
import { attachMethods } from '../../shared/attach-methods'
import type { PrinterOfflineState } from '../../shared/records/queue-replies'
import type { TerminalSocketClient } from '../../terminal-socket-client'
import { CONFIG } from './config'
import { dataFetch } from './data-fetch'
import { offlineState } from './offline-state'
import { patrol } from './patrol'
import { probe } from './probe'
import { report } from './report'
import type { BoundTerminal, StatusSamples, StorePrinter, SystemPrinter } from './types'

export interface HealthCheckerOptions {
  wsClient?: TerminalSocketClient | null
  queueHandler?: PrintQueueHandler | null
  mainWindow?: BrowserWindow | null
  deviceUniqueId?: string
  /** the production address without it */
  apiBaseUrl?: string
  checkIntervalMs?: number
  /** lets the details through to the console */
  debug?: boolean
}

/**
 * Knows how the shop's printers are: probes one for the print gate, and patrols them all for the shop
 * and the cloud. One a main window.
 */
export class PrinterHealthChecker {
  wsClient: TerminalSocketClient | null
  queueHandler: PrintQueueHandler | null
  mainWindow: BrowserWindow | null
  deviceUniqueId: string
  apiBaseUrl: string
  checkIntervalMs: number
  debug: boolean

  timerHandle: NodeJS.Timeout | null = null
  isRunning = false
  /** by `db_` and the printer's id */
  readonly lastReportedState = new Map<string, 'offline' | 'error' | 'normal'>()
  _idleSkipRounds = 0

  _terminalInfo: BoundTerminal | null = null
  _dbPrintersCache: StorePrinter[] | null = null
  _dbPrintersCacheTime = 0
  _dbPrintersCacheTTL: number = CONFIG.DB_CACHE_TTL_MS
  _systemPrintersCache: SystemPrinter[] | null = null
  _systemPrintersCacheTime = 0
  _systemPrintersCacheTTL: number = CONFIG.SYS_CACHE_TTL_MS

  readonly _offlineState = new Map<number, PrinterOfflineState>()
  _offlineStateFilePath = ''
  _offlineStateLoaded = false

  readonly _statusConfirmCache = new Map<string, StatusSamples>()
  _unknownStreak = 0
  STATE_CONFIRM_WINDOW_MS: number = CONFIG.STATE_CONFIRM_WINDOW_MS
  STATE_CONFIRM_PROBE_DELAY_MS: number = CONFIG.STATE_CONFIRM_PROBE_DELAY_MS
  STATE_CONFIRM_MIN_SAMPLES: number = CONFIG.STATE_CONFIRM_MIN_SAMPLES
  OFFLINE_RETRY_COUNT: number = CONFIG.OFFLINE_RETRY_COUNT
  OFFLINE_RETRY_DELAY_MS: number = CONFIG.OFFLINE_RETRY_DELAY_MS

  constructor(options: HealthCheckerOptions = {}) {
    this.wsClient = options.wsClient ?? null
    this.queueHandler = options.queueHandler ?? null
    this.mainWindow = options.mainWindow ?? null
    this.deviceUniqueId = options.deviceUniqueId ?? ''
    this.apiBaseUrl = options.apiBaseUrl ?? ''
    this.checkIntervalMs = options.checkIntervalMs || CONFIG.CHECK_INTERVAL_MS
    this.debug = options.debug ?? false
  }

  _log(level: 'log' | 'warn' | 'error', ...values: unknown[]): void {
    if (level === 'log' && !this.debug) return
    console[level]('[PrinterHealthChecker]', ...values)
  }
}

type OfflineStateGroup = typeof offlineState
type ProbeGroup = typeof probe
type DataFetchGroup = typeof dataFetch
type ReportGroup = typeof report
type PatrolGroup = typeof patrol
export interface PrinterHealthChecker
  extends OfflineStateGroup,
    ProbeGroup,
    DataFetchGroup,
    ReportGroup,
    PatrolGroup {}
attachMethods(PrinterHealthChecker, offlineState, probe, dataFetch, report, patrol)
