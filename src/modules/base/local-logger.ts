import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { boundLogDays } from '../../shared/log-retention'
import type { LogQuery, LogQueryResult } from '../../shared/records/operation-log'
import { LineWriter } from './line-writer'
import { cleanBySize, deleteExpiredDays, folderSize } from './log-cleanup'
import { searchLog } from './log-search'
import { localTimestamp } from './log-time'

export { LOG_ACTIONS } from './log-actions'

type Details = Record<string, unknown>

const DAY = 24 * 60 * 60 * 1000

/** The operation log of this computer: one line of JSON an entry, one file a local day. */
export class LocalLogger {
  private readonly logsFolder = path.join(app.getPath('userData'), 'logs')
  private readonly initialized: boolean
  private readonly writer = new LineWriter((error) =>
    console.error('[LocalLogger] An entry was not written:', error),
  )
  private terminalId = ''
  private deviceId = ''
  private cleanupTimer: NodeJS.Timeout | undefined
  private cleanupDays = 30

  constructor() {
    this.initialized = this.attempt('No folder for the log:', false, () => {
      fs.mkdirSync(this.logsFolder, { recursive: true })
      return true
    })
  }

  setIdentity(terminalId?: string, deviceId?: string): void {
    this.terminalId = terminalId ?? ''
    this.deviceId = deviceId ?? ''
  }

  info(action: string, details?: Details): void {
    this.write('info', action, details)
  }

  warn(action: string, details?: Details): void {
    this.write('warn', action, details)
  }

  error(action: string, details?: Details): void {
    this.write('error', action, details)
  }

  private write(level: string, action: string, details?: Details) {
    if (!this.initialized) {
      console.warn('[LocalLogger] There is no log; skipped:', action)
      return
    }
    this.attempt('An entry has no JSON form:', undefined, () => {
      const ts = localTimestamp(new Date())
      const identity = { terminal_id: this.terminalId, device_id: this.deviceId }
      const line = JSON.stringify({ ts, ...identity, level, action, ...details })
      this.writer.write(path.join(this.logsFolder, `${ts.slice(0, 10)}.log`), `${line}\n`)
    })
  }

  async query(query: LogQuery = {}): Promise<LogQueryResult> {
    if (this.initialized) return searchLog(this.logsFolder, query)
    return { total: 0, page: 1, pageSize: query.pageSize ?? 20, items: [] }
  }

  /** Deletes the day files that are older than the given number of days. */
  clean(keepDays = 7): void {
    if (!this.initialized) return
    this.attempt('Old entries were not deleted:', undefined, () => {
      const deleted = deleteExpiredDays(this.logsFolder, keepDays)
      if (deleted) console.log(`[LocalLogger] Deleted ${deleted} old day files`)
    })
  }

  getDiskUsage(): number {
    if (!this.initialized) return 0
    return this.attempt('The size of the log is unknown:', 0, () => folderSize(this.logsFolder))
  }

  /** The clean-up at the start; it repeats every 24 hours from now on. */
  startupClean(keepDays = 7): void {
    this.cleanupDays = keepDays
    this.cleanOnce()
    this.restartCleanupTimer()
  }

  updateCleanupDays(keepDays?: number): void {
    this.cleanupDays = boundLogDays(keepDays)
    this.restartCleanupTimer()
  }

  stopCleanupTimer(): void {
    clearInterval(this.cleanupTimer)
    this.cleanupTimer = undefined
  }

  /** Entries are on their way to their file at once; only the end of the program has to wait for them. */
  flush(): Promise<void> {
    return this.writer.flush()
  }

  private restartCleanupTimer() {
    this.stopCleanupTimer()
    this.cleanupTimer = setInterval(() => this.cleanOnce(), DAY).unref()
  }

  private cleanOnce() {
    this.clean(this.cleanupDays)
    const size = this.getDiskUsage()
    this.attempt('The log was not cut down:', undefined, () => cleanBySize(this.logsFolder, size))
  }

  /** The log never disturbs its callers: what fails is told on the console only. */
  private attempt<Result>(complaint: string, otherwise: Result, work: () => Result): Result {
    try {
      return work()
    } catch (error) {
      console.error(`[LocalLogger] ${complaint}`, error)
      return otherwise
    }
  }
}

let logger: LocalLogger | undefined

export function getLocalLogger(): LocalLogger {
  logger ??= new LocalLogger()
  return logger
}
