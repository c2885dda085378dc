/*
 * Starts the helper process, passes its lines on, and starts it again after a failure with growing
 * pauses. Failures meet in `_countFailure`, which ends in a fallback to the other source or, where
 * the helper is forced, in a new round a minute later. `proc` is the one helper in force and null
 * between two of them. `stop` cancels the pending starts, so none can follow it.
 */
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { LOG_ACTIONS } from '../../modules/base/local-logger'
import { APPLICATION_ROOT } from '../../shared/packaged-files'
import type { PrinterWatch } from '.'
import { HelperProcess } from './helper-process'
import { isHelperForced } from './source'

/** The pause after the first failure, the second …; one more failure and the helper is given up. */
const RESPAWN_BACKOFF_MS = [1000, 2000, 4000, 8000]
/**
 * Applies to a forced helper; otherwise the client falls back and does not wait.
 */
const DEGRADED_RETRY_MS = 60_000
const RECOVERY_PASS_MS = 3000
const SOURCE_HEALTH_CHECK_MS = 60_000

const PROGRAM = 'printer-watch/printer-watch.exe'
/** A complaint with one of these words is a fault. */
const FAULT = /失败|panic|错误|无法/

/** Keeps one helper running. */
export const supervision = {
  getExePath(this: PrinterWatch): string {
    return app.isPackaged
      ? path.join(process.resourcesPath, PROGRAM)
      : path.join(APPLICATION_ROOT, 'build', PROGRAM)
  },

  start(this: PrinterWatch): void {
    // Recorded for the legacy source too, since `applySourceChange` compares with it to see
    // whether there is anything to change.
    this._runningSource = this.getSource()
    if (this._runningSource !== 'go') return
    this.stopped = false
    // Before the helper: its start may end in the other source, which needs no timers.
    this._recoverTimer ??= setInterval(() => void this._recoverOffline(), RECOVERY_PASS_MS).unref()
    // With `??=` a second `start` keeps the running interval and does not add another.
    this._healthTimer ??= setInterval(
      () => this._checkSourceHealth(),
      SOURCE_HEALTH_CHECK_MS,
    ).unref()
    this._startHelper()
  },

  stop(this: PrinterWatch): void {
    this.stopped = true
    this._runningSource = null
    this._wmiOverrides.clear()
    this._wmiOverrideLogAt.clear()
    // Each of these would start a helper later: after a crash, after a crash loop, or after a
    // restart or switch.
    for (const timer of [this.respawnTimer, this.degradedTimer, this._restartTimer]) {
      clearTimeout(timer)
    }
    clearInterval(this._recoverTimer)
    clearInterval(this._healthTimer)
    // Cleared to undefined, or the `??=` in `start` would keep the dead interval and set no new
    // one.
    this._recoverTimer = undefined
    this._healthTimer = undefined
    this._endHelper()
  },

  _startHelper(this: PrinterWatch): void {
    // Keeps it to one helper when a delayed start finds one already running.
    if (this.proc) return
    const program = this.getExePath()
    if (!fs.existsSync(program)) {
      this._log('helper_exe_missing', { path: program }, LOG_ACTIONS.WORKER_FORK_FAILED)
      this._fallBack('helper_missing')
      return
    }
    try {
      this.proc = new HelperProcess(program)
    } catch (error) {
      console.warn('[PrinterWatch] the helper did not start:', error)
      this._countFailure()
      return
    }
    this.proc
      .on('started', (pid) => {
        this._log('helper_start', { pid })
        // It begins with an empty list.
        if (this._watchSet.size) this.watch([...this._watchSet])
      })
      .on('line', (line) => this._takeLine(line))
      .on('complaint', (line) => this._takeComplaint(line))
      .on('ended', (code) => {
        // Must come before the failure is counted: `_startHelper` returns at once while `proc` is
        // set, so no new helper would come.
        this.proc = null
        const fields = { code, respawnCount: this.respawnCount + 1 }
        this._log('helper_exit', fields, LOG_ACTIONS.WORKER_FORK_FAILED)
        this._countFailure()
      })
  },

  /** From now on nobody hears it any more. */
  _endHelper(this: PrinterWatch): void {
    this.proc?.end()
    this.proc = null
  },

  _takeComplaint(this: PrinterWatch, text: string): void {
    console.warn('[PrinterWatch][helper]', text)
    // Other complaints go to the console alone.
    if (!FAULT.test(text)) return
    const line = text.slice(0, 200)
    this._log('helper_stderr_error', { line }, LOG_ACTIONS.PRINTER_PROBE_FAILED)
  },

  _countFailure(this: PrinterWatch): void {
    // The count picks the pause and then goes up: 0 gives 1000 ms, 3 gives 8000 ms, and 4 finds no
    // entry, so the fifth failure ends the tries. `start` leaves the count alone; `_startLater`
    // and `_retryLater` zero it.
    const pause = RESPAWN_BACKOFF_MS[this.respawnCount++]
    if (pause !== undefined) {
      this.respawnTimer = setTimeout(() => this._startHelper(), pause).unref()
      return
    }
    this.degraded = true
    const fields = { reason: 'crash_loop', count: this.respawnCount } as const
    this._log('helper_degraded', fields, LOG_ACTIONS.WORKER_FORK_FAILED)
    this.emit('degraded', fields)
    // The two ways exclude each other, as `_fallBack` does nothing for a forced helper.
    if (isHelperForced()) this._retryLater()
    else this._fallBack('helper_degraded')
  },

  _retryLater(this: PrinterWatch): void {
    this.degradedTimer = setTimeout(() => {
      this.degraded = false
      this.respawnCount = 0
      this._startHelper()
    }, DEGRADED_RETRY_MS).unref()
  },
}
