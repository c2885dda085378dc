import fs from 'node:fs'
import path from 'node:path'
import type { UpdateReply } from '../../shared/bridge/requests'
import { t } from '../../shared/messages'
import type { UpdateManifest } from '../../shared/records/update'
import type { UpdateChecker as Checker } from '.'
import { DEFAULT_CHECK_INTERVAL, UPDATE_STATE } from './constants'
import type { DownloadRequest, UpdatePackage } from './types'

type DownloadReply = UpdateReply & { alreadyDownloaded?: boolean }

/** Which package of a release fits, and the operator's part in its download. */
export const packages = {
  /** Answers at once; the download goes on in the background and tells the page how it ends. */
  startDownload(this: Checker): DownloadReply {
    if (this.downloading) return refuse('main.updater.downloading')
    if (!this._validateCachedState()) return refuse('main.updater.noUpdate')
    if (this._offerInstallerOnDisk()) return { success: true, alreadyDownloaded: true }
    this.pendingManifest ??= this._loadUpdateMark()
    if (this.pendingManifest) {
      const manifest = this.pendingManifest
      const pkg = this.selectedPackage ?? this._selectBestPackage(manifest)
      this.pendingManifest = null
      this.selectedPackage = null
      this._lastDownloadRequest = { manifest, pkg }
    }
    if (!this._lastDownloadRequest) return refuse('main.updater.noUpdate')
    this._beginDownload(this._lastDownloadRequest)
    return { success: true }
  },

  retryDownload(this: Checker): UpdateReply {
    if (!this._validateCachedState() || !this._lastDownloadRequest) {
      return refuse('main.updater.noRetryTask')
    }
    if (this.downloading) return refuse('main.updater.downloading')
    this._beginDownload(this._lastDownloadRequest)
    return { success: true }
  },

  /** Withdraws the offer only: a download that runs goes on, and the next start offers again. */
  cancelUpdate(this: Checker): void {
    this.pendingManifest = null
    this.selectedPackage = null
    this.state = UPDATE_STATE.IDLE
    this.checkInterval = DEFAULT_CHECK_INTERVAL
    this._saveCheckState()
    this._resetTimer()
  },

  _offerInstallerOnDisk(this: Checker): boolean {
    const info = this.coldUpdateInfo
    if (!info?.filePath) return false
    if (!fs.existsSync(info.filePath)) {
      this.coldUpdateInfo = null
      return false
    }
    this.state = UPDATE_STATE.READY_TO_APPLY
    this._sendOrUpdateEvent('update-cold-ready', info)
    return true
  },

  _beginDownload(this: Checker, { manifest, pkg }: DownloadRequest): void {
    const updateType = pkg?.type || manifest.updateType || 'cold'
    this._sendOrUpdateEvent('update-downloading', { version: manifest.version, updateType })
    void this._doUpdate(manifest, pkg)
  },

  _selectBestPackage(this: Checker, manifest: UpdateManifest | null): UpdatePackage | null {
    if (!manifest) return null
    const { downloadUrl, checksum, packages } = manifest
    const type = 'cold'
    const fileName = this._getExeFileName(manifest.version)
    if (downloadUrl && manifest.updateType === 'cold')
      return { type, url: downloadUrl, hash: checksum, fileName }
    const cold = packages?.cold
    if (!cold || !this._matchVersion(this.currentVersion, cold.fromVersions)) return null
    return { ...cold, url: cold.url || downloadUrl || manifest.url || '', type, fileName }
  },

  /** Whether the release comes as a complete installer. */
  _supportsColdUpdate(this: Checker, manifest: UpdateManifest | null): boolean {
    return manifest?.updateType === 'cold' || Boolean(manifest?.packages?.cold)
  },

  _getExeFileName(this: Checker, version: string): string {
    return `澜舟印坊-${version}-${process.arch}.exe`
  },

  _getInstallerPath(this: Checker, version: string): string {
    return path.join(this._getDownloadDir(), this._getExeFileName(version))
  },

  _matchVersion(this: Checker, currentVersion: string, fromVersions?: string[]): boolean {
    if (!Array.isArray(fromVersions)) return false
    return fromVersions.some((from) => from === '*' || from === currentVersion)
  },
}

const refuse = (key: Parameters<typeof t>[0]) => ({ success: false, message: t(key) })
