import fs from 'node:fs'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'
import type { UpdateChecker as Checker } from '.'

/** Remembers, over an installation, which version ran before it. */
export const checkpoint = {
  _saveRollbackPoint(this: Checker): void {
    const point = {
      version: this.currentVersion,
      channel: this.channel,
      timestamp: new Date().toISOString(),
      reason: 'pre-update checkpoints',
    }
    try {
      writeStateFileSync(this.rollbackPath, JSON.stringify(point, null, 2))
    } catch (error) {
      console.error('[Updater][Rollback] The version before was not noted:', error)
    }
  },

  _clearRollbackPoint(this: Checker): void {
    try {
      fs.rmSync(this.rollbackPath, { force: true })
    } catch (error) {
      console.error('[Updater][Rollback] The version before was not deleted:', error)
    }
  },

  /** After a change to a lower version, what is known of releases belongs to the higher one. */
  _checkAndRollback(this: Checker): void {
    const reading = readJsonFile(this.rollbackPath)
    if (reading.state === 'missing') return
    try {
      if (reading.state !== 'read') throw new Error(`it is ${reading.state}`)
      const { version } = reading.value as { version: string }
      if (this._compareVersions(this.currentVersion, version) < 0) {
        console.warn(`[Updater][Rollback] ${this.currentVersion} runs after ${version}`)
        this._clearUpdateState()
      }
    } catch (error) {
      console.warn('[Updater][Rollback] The version before is unknown:', (error as Error).message)
    }
    this._clearRollbackPoint()
  },
}
