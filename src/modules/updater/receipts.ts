import path from 'node:path'
import { app } from 'electron'
import { isRecord } from '../../shared/checked-values'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'
import type { UpdateChecker as Checker } from '.'
import { removeFile } from './download'

/** An installer may still be at work for so long. */
const VERDICT_AFTER_MS = 5 * 60_000

interface PendingReport {
  fromVersion: string
  toVersion: string
  updateType: string
  startedAt: string
  savedAt: string
}

/** One at a time, also when a new window brings a new checker: no outcome is told twice. */
let reporting: Promise<void> | undefined
let laterVerdict: NodeJS.Timeout | undefined

/** Tells the release platform, after the installer, whether the update took effect. */
export const receipts = {
  /** Reads what it needs before it first waits. Never fails. */
  reportPendingUpdateOutcome(this: Checker): Promise<void> {
    clearTimeout(laterVerdict)
    reporting ??= this._reportOutcome()
      .catch((error) => console.warn('[Updater] The outcome is not reported:', error))
      .finally(() => {
        reporting = undefined
      })
    return reporting
  },

  async _reportOutcome(this: Checker): Promise<void> {
    const pending = this._loadPendingReport()
    if (!pending) return this._reportLegacyUpgrade()
    const { fromVersion, toVersion, updateType, startedAt } = pending
    const { currentVersion } = this
    const versions = { fromVersion, toVersion, currentVersion }
    const order = this._orderOf(currentVersion, toVersion)
    if (order === null) return this._clearOutcome()
    if (order >= 0) {
      this._updateLog('upgrade_confirmed', versions)
      await this._report(fromVersion, toVersion, updateType, 1, '', startedAt)
      return this._clearOutcome()
    }
    if (currentVersion !== fromVersion) {
      this._updateLog('upgrade_discarded', versions, 'warn')
      return this._clearOutcome()
    }
    const age = Date.now() - (Date.parse(pending.savedAt) || 0)
    // The clock was set back: the time begins anew.
    if (age < 0) this._savePendingReport(pending)
    const left = VERDICT_AFTER_MS - Math.max(age, 0)
    if (left > 0) {
      this._updateLog('upgrade_pending', { fromVersion, toVersion })
      laterVerdict = setTimeout(() => void this.reportPendingUpdateOutcome(), left).unref()
      return
    }
    this._updateLog('upgrade_not_applied', versions, 'error')
    await this._report(fromVersion, toVersion, updateType, 2, '安装后版本未变化', startedAt)
    this._clearOutcome()
  },

  /** Null when there is no target, or one that is no version. */
  _orderOf(this: Checker, currentVersion: string, toVersion: string): -1 | 0 | 1 | null {
    if (!toVersion) return null
    try {
      return this._compareVersions(currentVersion, toVersion)
    } catch (error) {
      console.warn('[Updater] The outcome cannot be told:', (error as Error).message)
      return null
    }
  },

  /** Up to version 1.5.4 only the note of the version before tells of an update. */
  async _reportLegacyUpgrade(this: Checker): Promise<void> {
    const reading = readJsonFile(this.rollbackPath)
    if (reading.state !== 'read' || !isRecord(reading.value)) return
    const { version, timestamp } = reading.value as { version?: string; timestamp?: string }
    if (!version || this._compareVersions(this.currentVersion, version) <= 0) return
    await this._report(version, this.currentVersion, 'cold', 1, '', timestamp)
    this._clearRollbackPoint()
  },

  pendingReportPath(this: Checker): string {
    return path.join(app.getPath('userData'), 'update-pending-report.json')
  },

  /** Without it the installation still goes on. */
  _savePendingReport(this: Checker, info: Partial<PendingReport>): void {
    const now = new Date().toISOString()
    const report: PendingReport = {
      fromVersion: info.fromVersion || '',
      toVersion: info.toVersion || '',
      updateType: info.updateType || 'cold',
      startedAt: info.startedAt || now,
      savedAt: now,
    }
    try {
      writeStateFileSync(this.pendingReportPath(), JSON.stringify(report, null, 2))
    } catch (error) {
      console.error('[Updater] The update to come is not noted:', error)
    }
  },

  _loadPendingReport(this: Checker): PendingReport | null {
    const file = this.pendingReportPath()
    const reading = readJsonFile(file)
    if (reading.state === 'missing') return null
    // The next start decides.
    if (reading.state === 'locked') throw reading.error
    if (reading.state === 'damaged' || !isRecord(reading.value)) {
      console.warn('[Updater] The noted update cannot be read')
      removeFile(file)
      return null
    }
    const text = (name: string) => String((reading.value as Record<string, unknown>)[name] ?? '')
    return {
      fromVersion: text('fromVersion'),
      toVersion: text('toVersion'),
      updateType: text('updateType') || 'cold',
      startedAt: text('startedAt'),
      savedAt: text('savedAt'),
    }
  },

  _clearPendingReport(this: Checker): void {
    removeFile(this.pendingReportPath())
  },

  /** Both notes of the update: either alone would have it reported once more. */
  _clearOutcome(this: Checker): void {
    this._clearPendingReport()
    this._clearRollbackPoint()
  },
}
