import type { UpdateChecker as Checker } from '.'
import { BACKOFF_STEPS, DEFAULT_CHECK_INTERVAL } from './constants'

const FIRST_CHECK_DELAY = 5000

/** When the checker looks for a release. */
export const schedule = {
  /** Takes up what the last run has left, and arms the timers. It may be called again at any time. */
  async start(this: Checker): Promise<void> {
    this._isScheduled = true
    this._checkAndRollback()
    this._loadCheckState()
    this._validateCachedState()
    this._deleteUsedInstallers()
    this._restoreOffer()
    this._resetTimer()
    if (this.coldUpdateInfo?.filePath) void this.check()
    else this.delayTimer = setTimeout(() => void this.check(), FIRST_CHECK_DELAY).unref()
  },

  /** A check that is under way goes on to its end, and arms no timer. */
  stop(this: Checker): void {
    this._isScheduled = false
    this._resetTimer()
  },

  _applyBackoff(this: Checker, hasUpdate: boolean): void {
    const last = BACKOFF_STEPS.length - 1
    this._consecutiveNoUpdates = hasUpdate ? 0 : Math.min(this._consecutiveNoUpdates + 1, last)
    this.checkInterval = BACKOFF_STEPS[this._consecutiveNoUpdates] ?? DEFAULT_CHECK_INTERVAL
    this._saveCheckState()
    this._resetTimer()
  },

  /** The next poll comes a whole interval from now, and a first check that still waits is dropped. */
  _resetTimer(this: Checker): void {
    clearInterval(this.timer ?? undefined)
    clearTimeout(this.delayTimer ?? undefined)
    this.timer = null
    this.delayTimer = null
    if (!this._isScheduled) return
    this.timer = setInterval(() => void this.check(true, true), this.checkInterval).unref()
  },
}
