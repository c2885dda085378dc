/*
 * Notices when no watched printer has been heard of lately and reacts in steps of ten minutes. The
 * check runs from the interval that `start` sets and keeps its progress in `_unusableSince` and
 * `_selfHealCount`. Two restarts come first, then the change to the other source.
 */
import { LOG_ACTIONS } from '../../modules/base/local-logger'
import type { PrinterWatch } from '.'
import { isHelperForced } from './source'

const SOURCE_UNUSABLE_MS = 10 * 60_000
const SOURCE_SELF_HEAL_MAX = 2

/** A helper that runs and says nothing is started anew, and in the end given up. */
export const sourceHealth = {
  _checkSourceHealth(this: PrinterWatch): void {
    if (this.stopped || this.degraded || !this.proc || !this.isWatchSourceEnabled()) return
    if (!this._watchSet.size) return
    const now = Date.now()
    if (this._isPoolUsable()) {
      // Zero means that no silence is being counted. A restart leaves the time set, so the first
      // report after it passes on to the lines below, which also zero the count of restarts.
      if (!this._unusableSince) return
      const fields = { unusable_ms: now - this._unusableSince, selfHealCount: this._selfHealCount }
      this._log('source_recovered', fields)
      this._unusableSince = 0
      this._selfHealCount = 0
    } else if (!this._unusableSince) {
      this._unusableSince = now
      this._log('source_unusable_start', { printers: this._watchSet.size })
    } else if (now - this._unusableSince >= SOURCE_UNUSABLE_MS) {
      // The next step gets its full time, too.
      this._unusableSince = now
      this._healSource()
    }
  },

  /** One printer heard of is enough, also when its state could not be read. */
  _isPoolUsable(this: PrinterWatch): boolean {
    // A printer without an entry gives undefined, which is not false, so it does not count as
    // heard of.
    return [...this._watchSet].some((name) => this.getPrinterState(name)?.stale === false)
  },

  _healSource(this: PrinterWatch): void {
    const tell = (scene: string) => {
      const fields = { reason: 'pool_unusable', count: this._selfHealCount }
      this._log(scene, fields, LOG_ACTIONS.WORKER_FORK_FAILED)
    }
    // With a count of 0 or 1 the helper is restarted; at 2 it is given up. Where the helper is
    // forced, nothing changes, and the same scene is logged again ten minutes later.
    if (this._selfHealCount >= SOURCE_SELF_HEAL_MAX) {
      tell('source_selfheal_exhausted')
      if (!isHelperForced()) this.applySourceChange('legacy')
      return
    }
    this._selfHealCount++
    tell('source_selfheal_restart')
    this._restartHelper()
  },

  _restartHelper(this: PrinterWatch): void {
    // Keeps the minute check quiet until `_startLater` clears it. The timers and the watch set
    // stay, so the new helper can be given the same printers.
    this.stopped = true
    this._endHelper()
    this._startLater(() => {
      this._forgetPool()
      this._startHelper()
      if (this.proc) this._log('helper_restarted', { reason: 'pool_unusable' })
    })
  },
}
