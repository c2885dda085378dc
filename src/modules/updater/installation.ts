import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import type { Answer } from '../../shared/bridge/requests'
import { t } from '../../shared/messages'
import type { ColdUpdateInfo, UpdateManifest } from '../../shared/records/update'
import { isEnding, shellState } from '../../shell-state'
import type { UpdateChecker as Checker } from '.'
import { UPDATE_STATE } from './constants'
import { removeFile } from './download'
import { launchInstaller } from './installer-launch'
import { withoutInstaller } from './update-mark'

const EMPTY = '安装包不存在或为空'
const DAMAGED = '安装包校验失败，请重新下载'

interface Installation {
  release: UpdateManifest
  filePath: string
  fromVersion: string
  toVersion: string
}

/** Runs the downloaded installer and ends the program for it. */
export const installation = {
  /** The program ends a second after the answer `success` true. */
  async applyColdUpdate(
    this: Checker,
    filePath: string,
    toVer: string,
    _fromVer?: string,
  ): Promise<Answer> {
    this._updateLog('apply_start', { toVersion: toVer, filePath })
    if (this._isInstalling) return this._rejectInstall(t('update.startingInstaller'))
    this._isInstalling = true
    try {
      const release = this._checkRequest(filePath, toVer)
      if (typeof release === 'string') return this._rejectInstall(release)
      const damage = await this._findDamage(release, filePath)
      if (damage) return this._rejectInstall(damage)
      const install = { release, filePath, fromVersion: this.currentVersion, toVersion: toVer }
      return app.isPackaged ? await this._install(install) : await this._simulateInstall(install)
    } finally {
      this._isInstalling = false
    }
  },

  _rejectInstall(this: Checker, error: string): Answer {
    this._updateLog('apply_reject', { error }, 'warn')
    return { success: false, error }
  },

  /** Gives the release that the operator confirmed, or why the request is not about it. */
  _checkRequest(this: Checker, filePath: unknown, toVer: string): UpdateManifest | string {
    if (!this._validateCachedState()) return '更新缓存无效'
    let release: UpdateManifest
    try {
      const confirmed = this.coldUpdateInfo ?? this.pendingManifest ?? this._loadUpdateMark()
      release = withoutInstaller(this._validateManifest(confirmed) as UpdateManifest)
    } catch (error) {
      return (error as Error).message
    }
    if (release.version !== toVer) return '安装目标与已确认更新清单不一致'
    const expected = this.coldUpdateInfo?.filePath ?? this._getInstallerPath(toVer)
    const isExpected =
      typeof filePath === 'string' && path.resolve(filePath) === path.resolve(expected)
    return isExpected ? release : '安装路径与已确认更新包不一致'
  },

  /** A damaged installer goes, and its release is offered again. */
  async _findDamage(
    this: Checker,
    release: UpdateManifest,
    filePath: string,
  ): Promise<string | null> {
    const size = fs.statSync(filePath, { throwIfNoEntry: false })?.size
    if (!app.isPackaged) return size ? null : EMPTY
    const damage = size ? ((await this._isInstallerOf(release, filePath)) ? null : DAMAGED) : EMPTY
    if (!damage) return null
    removeFile(filePath)
    this.coldUpdateInfo = null
    this.pendingManifest = release
    this.selectedPackage = this._selectBestPackage(release)
    this.state = UPDATE_STATE.READY
    return damage
  },

  /** A development run has no installation that could be replaced. */
  async _simulateInstall(this: Checker, install: Installation): Promise<Answer> {
    const startedAt = this._updateStartedAt
    this._clearUpdateState()
    removeFile(install.filePath)
    this.state = UPDATE_STATE.COMPLETED
    await this._report(install.fromVersion, install.toVersion, 'cold', 1, '', startedAt)
    return { success: true }
  },

  async _install(this: Checker, install: Installation): Promise<Answer> {
    const { release, filePath, fromVersion, toVersion } = install
    const startedAt = this._updateStartedAt ?? new Date().toISOString()
    // A job that begins now would be cut off, and print again after the update.
    const resumeQueue = pausePrinting()
    try {
      this._saveRollbackPoint()
      this.state = UPDATE_STATE.APPLYING
      this._savePendingReport({ fromVersion, toVersion, updateType: 'cold', startedAt })
      this._clearUpdateMark()
      this.coldUpdateInfo = null
      await this._launchColdInstaller(filePath, release)
      this._updateLog('apply_launched', { toVersion })
      return { success: true }
    } catch (failure) {
      const error = (failure as Error).message
      this._updateLog('apply_failed', { toVersion, error }, 'error')
      resumeQueue()
      this._clearPendingReport()
      this._offerAgain(install)
      await this._report(fromVersion, toVersion, 'cold', 2, error, startedAt)
      return { success: false, error }
    }
  },

  _offerAgain(this: Checker, { release, filePath, fromVersion }: Installation): void {
    this.coldUpdateInfo = { ...release, filePath, fromVersion }
    this.pendingManifest = release
    this.state = UPDATE_STATE.READY_TO_APPLY
    try {
      this._saveUpdateMark(release)
    } catch (error) {
      console.warn('[Updater] The release is not kept for the next start:', error)
    }
  },

  async _launchColdInstaller(
    this: Checker,
    exePath: string,
    manifest: UpdateManifest,
  ): Promise<void> {
    this._validateManifest(manifest)
    const size = fs.statSync(exePath, { throwIfNoEntry: false })?.size
    if (size === undefined) throw new Error(`安装包不存在: ${exePath}`)
    if (!size) throw new Error('安装包大小为0，下载可能未完成')
    await launchInstaller(exePath, (...entry) => this._updateLog(...entry))
  },

  getColdUpdateInfo(this: Checker): ColdUpdateInfo | null {
    this._validateCachedState()
    return this.coldUpdateInfo
  },

  /** The operator installs later. */
  dismissColdUpdate(this: Checker): void {
    this.state = UPDATE_STATE.READY_TO_APPLY
  },
}

/** Nobody can let the queue run on. Gives what does it, unless the queue was paused before. */
function pausePrinting(): () => void {
  const handler = shellState.autoPrintQueueHandler
  if (!handler) return () => {}
  const { isPaused } = handler
  handler.hasEnded = true
  handler.pauseQueue()
  return () => {
    if (isEnding()) return
    handler.hasEnded = false
    if (!isPaused) handler.resumeQueue()
  }
}
