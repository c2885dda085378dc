import { isRecord } from '../../shared/checked-values'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'
import type { UpdateChecker as Checker } from '.'
import { BACKOFF_STEPS } from './constants'

/** Carries the pace of the checks across restarts. */
export const checkState = {
  _saveCheckState(this: Checker): void {
    const state = {
      lastCheckAt: new Date().toISOString(),
      consecutiveNoUpdates: this._consecutiveNoUpdates,
      interval: this.checkInterval,
    }
    try {
      writeStateFileSync(this.checkStatePath, JSON.stringify(state, null, 2))
    } catch (error) {
      console.error('[Updater] The pace of the checks was not saved:', error)
    }
  },

  _loadCheckState(this: Checker): void {
    const reading = readJsonFile(this.checkStatePath)
    if (reading.state === 'missing') return
    if (reading.state !== 'read') {
      console.error('[Updater] The pace of the checks is unknown:', reading)
      return
    }
    const stored = isRecord(reading.value) ? reading.value : {}
    const { consecutiveNoUpdates: count, interval } = stored
    if (typeof count !== 'number') return
    this._consecutiveNoUpdates = count in BACKOFF_STEPS ? count : 0
    this.checkInterval = BACKOFF_STEPS.find((step) => step === interval) ?? this.checkInterval
  },
}
