import fs from 'node:fs'
import type { UpdateManifest } from '../../shared/records/update'
import { delay } from '../../shared/time-limit'
import type { UpdateChecker as Checker } from '.'
import { UPDATE_STATE } from './constants'
import type { UpdatePackage } from './types'

const TRIES = 2
const PAUSE_MS = 5000

/** Fetches the installer of a release and makes sure that it is the right one. */
export const download = {
  /** Completes when the download has ended, one way or the other; never fails. */
  async _doUpdate(
    this: Checker,
    offered: UpdateManifest,
    _pkg: UpdatePackage | null,
  ): Promise<void> {
    const manifest = this._acceptForDownload(offered)
    if (!manifest) return
    const [fromVersion, toVersion] = [this.currentVersion, manifest.version]
    this.downloading = true
    this.state = UPDATE_STATE.DOWNLOADING
    this._updateStartedAt = new Date().toISOString()
    this._updateLog('download_start', { fromVersion, toVersion })
    let filePath: string | undefined
    try {
      const pkg = this._selectBestPackage(manifest)
      filePath = this._getInstallerPath(toVersion)
      await this._report(fromVersion, toVersion, 'cold', 0)
      const checksum = pkg ? pkg.hash : manifest.checksum
      await this._fetchVerified(this._addressOf(manifest, pkg), filePath, checksum)
      const release = this._validateManifest(manifest)
      this.downloading = false
      this.state = UPDATE_STATE.READY_TO_APPLY
      this.coldUpdateInfo = { ...release, filePath, fromVersion }
      this._updateLog('download_ready', { toVersion, filePath, size: sizeOf(filePath) })
      this._sendOrUpdateEvent('update-cold-ready', this.coldUpdateInfo)
    } catch (failure) {
      const error = (failure as Error).message
      this._updateLog('download_failed', { toVersion, error }, 'error')
      this.state = UPDATE_STATE.FAILED
      // What is left of it must never be taken for a whole installer.
      if (filePath) removeFile(filePath)
      await this._report(fromVersion, toVersion, 'cold', 2, error)
      this._sendOrUpdateEvent('update-download-failed', { error })
    } finally {
      this.downloading = false
    }
  },

  /** A refused release is told to the page and changes nothing else. */
  _acceptForDownload(this: Checker, offered: UpdateManifest): UpdateManifest | null {
    try {
      const manifest = this._validateManifest(offered)
      this.pendingManifest = manifest
      this._saveUpdateMark(manifest)
      return manifest
    } catch (error) {
      this._validateCachedState()
      this._sendOrUpdateEvent('update-download-failed', { error: (error as Error).message })
      return null
    }
  },

  _addressOf(this: Checker, manifest: UpdateManifest, pkg: UpdatePackage | null): string {
    const folder = `${this.platformUrl}/uploads/${this.projectId}/v${manifest.version}/`
    const address = pkg?.url || manifest.downloadUrl || manifest.url || folder
    return address.replace(/\/$/, '')
  },

  /** A file that came whole and is the wrong one is worth a second try; a broken transfer is not. */
  async _fetchVerified(
    this: Checker,
    address: string,
    filePath: string,
    checksum?: string,
  ): Promise<void> {
    for (let attempt = 1; attempt <= TRIES; attempt++) {
      await this._download(address, filePath)
      if (await this._verify(filePath, checksum)) return
      if (attempt === TRIES) break
      console.warn(`[Updater] ${sizeOf(filePath)} bytes are not the installer, tried again`)
      removeFile(filePath)
      await delay(PAUSE_MS)
    }
    throw new Error(`安装包校验失败，已重试${TRIES}次`)
  },
}

const sizeOf = (file: string) => fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0

export function removeFile(file: string) {
  try {
    fs.rmSync(file, { force: true })
  } catch (error) {
    console.warn('[Updater] A file was not deleted:', (error as Error).message)
  }
}
