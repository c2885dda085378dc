import { delay } from '../../shared/time-limit'
import { getLocalLogger, LOG_ACTIONS } from '../base/local-logger'
import { NOT_INSTALLED } from '../windows-common-utils/verdicts'
import type { PrinterHealthChecker } from '.'
import { CONFIG } from './check-times'
import { printerEntry, stateKey } from './printer-entry'
import { matchPrinter } from './printer-match'
import type { PrinterHealthReportEntry, ProbeResult, StorePrinter, SystemPrinter } from './types'

/** What a report has to say of one printer; exactly one member. */
export type PrinterFinding = Partial<
  Record<'offline' | 'error' | 'online', PrinterHealthReportEntry>
>
type State = 'offline' | 'error' | 'normal' | undefined

/** What a printer counts as that stays undecided: the report's type, and its text when the probe has none. */
const UNDECIDED = {
  unknown: ['detection_unknown', '打印机状态检测失败，判定为不可用'],
  pending_normal: ['pending_confirm_failed', '多次探测无法确认打印机状态，判定为不可用'],
} as const

const isDefinite = ({ status }: ProbeResult) => ['normal', 'offline', 'error'].includes(status)

/** What the patrol does with one printer of the store. */
export const printerCheck = {
  /** Null when the cloud knows already, or nothing could be found out. Never fails. */
  async _checkSinglePrinter(
    this: PrinterHealthChecker,
    printer: StorePrinter,
    installed: SystemPrinter[],
  ): Promise<PrinterFinding | null> {
    if (!printerEntry(printer)) return null
    const before = this.lastReportedState.get(stateKey(printer.id))
    try {
      const match = await this._findInstalled(printer, installed)
      if (match)
        return this._judge(printer, before, match, await this._detectPrinterStatus(match.name))
      this._noteMismatch(printer, installed)
      return this._noteUnavailable(
        printer,
        'offline',
        'not_found_in_system',
        NOT_INSTALLED,
        before !== 'offline',
      )
    } catch (error) {
      this._log('error', 'a printer was not checked:', printer.name, (error as Error).message)
      return null
    }
  },

  async _judge(
    this: PrinterHealthChecker,
    printer: StorePrinter,
    before: State,
    match: SystemPrinter,
    probe: ProbeResult,
  ): Promise<PrinterFinding | null> {
    const { status, details } = probe
    if (status === 'normal') return this._noteWorking(printer)
    const isWorse = before !== 'offline' && before !== 'error'
    if (status === 'offline' || status === 'error') {
      const isNews = status === 'offline' ? before !== 'offline' : isWorse
      return this._noteUnavailable(printer, status, details.type, details.message, isNews)
    }
    const tries = status === 'unknown' ? CONFIG.UNKNOWN_RETRY_COUNT : CONFIG.BACKGROUND_RETRY_COUNT
    const again = await this._retryStatusWithDelay(
      match.name,
      match,
      tries,
      CONFIG.BACKGROUND_RETRY_DELAY_MS,
    )
    if (again) return this._handleRetryResult(printer, again)
    const [type, text] = UNDECIDED[status]
    return this._noteUnavailable(printer, 'offline', type, details.message || text, isWorse)
  },

  /** The first definite answer, or null. */
  async _retryStatusWithDelay(
    this: PrinterHealthChecker,
    systemName: string,
    printer: SystemPrinter,
    tries: number,
    pause: number,
  ): Promise<ProbeResult | null> {
    for (let attempt = 1; attempt <= tries; attempt++) {
      await delay(pause)
      try {
        const probe = await this._detectPrinterStatus(systemName, printer)
        if (isDefinite(probe)) return probe
      } catch (error) {
        this._log('warn', `attempt ${attempt} at ${systemName}:`, (error as Error).message)
      }
    }
    return null
  },

  /** A state that took several looks is told each time. */
  _handleRetryResult(
    this: PrinterHealthChecker,
    printer: StorePrinter,
    { status, details }: ProbeResult,
  ): PrinterFinding | null {
    if (status === 'normal') return this._noteWorking(printer)
    const state = status === 'error' ? 'error' : 'offline'
    return this._noteUnavailable(printer, state, details.type, details.message, true)
  },

  /** Told in every pass: that is how the cloud learns that a printer has recovered. */
  _noteWorking(this: PrinterHealthChecker, printer: StorePrinter): PrinterFinding | null {
    this.lastReportedState.set(stateKey(printer.id), 'normal')
    this._markPrinterOnline(printer.id)
    const entry = printerEntry(printer)
    return entry && { online: entry }
  },

  _noteUnavailable(
    this: PrinterHealthChecker,
    printer: StorePrinter,
    state: 'offline' | 'error',
    error_type: string,
    error_message: string | undefined,
    isNews: boolean,
  ): PrinterFinding | null {
    this.lastReportedState.set(stateKey(printer.id), state)
    this._markPrinterOffline(printer.id, error_message)
    const entry = printerEntry(printer)
    return isNews && entry ? { [state]: { ...entry, error_type, error_message } } : null
  },

  _matchDbPrinterWithSystem(
    this: PrinterHealthChecker,
    printer: StorePrinter,
    installed: SystemPrinter[],
  ): SystemPrinter | undefined {
    return matchPrinter(printer, installed, (name) => this._stripUncHost(name))
  },

  /** Looks at the list anew before it gives up, and then among all that the platform knows. */
  async _findInstalled(
    this: PrinterHealthChecker,
    printer: StorePrinter,
    installed: SystemPrinter[],
  ): Promise<SystemPrinter | undefined> {
    const match = this._matchDbPrinterWithSystem(printer, installed)
    if (match) return match
    this._systemPrintersCache = null
    this._systemPrintersCacheTime = 0
    const anew = await this._getSystemPrintersViaHost()
    return this._matchDbPrinterWithSystem(printer, anew) ?? this._findAmongAll(printer)
  },

  async _findAmongAll(
    this: PrinterHealthChecker,
    printer: StorePrinter,
  ): Promise<SystemPrinter | undefined> {
    if (!this.mainWindow || this.mainWindow.isDestroyed()) return undefined
    try {
      const all = await this.mainWindow.webContents.getPrintersAsync()
      return matchPrinter({ name: printer.name || printer.alias }, all, () => '')
    } catch (error) {
      this._log('warn', 'the platform lists no printers:', (error as Error).message)
      return undefined
    }
  },

  _noteMismatch(
    this: PrinterHealthChecker,
    { id, name, alias }: StorePrinter,
    installed: SystemPrinter[],
  ): void {
    getLocalLogger().warn(LOG_ACTIONS.GATE_PROBE, {
      scene: 'patrol_name_mismatch',
      dbId: id,
      dbName: name,
      dbAlias: alias ?? '',
      sysCount: installed.length,
      sysNames: installed
        .slice(0, 20)
        .map((printer) => printer.name)
        .join(' | '),
    })
  },
}
