import { isRecord } from '../../shared/checked-values'
import type { UpdateManifest } from '../../shared/records/update'
import type { UpdateChecker as Checker } from '.'
import { CHECK_TIMEOUT, UPDATE_STATE } from './constants'

/** Asks for a release and offers it. */
export const releaseCheck = {
  /**
   * Never fails; what went wrong stands in `lastCheckError`. A poll offers its release silently. As long
   * as an installer waits to be run, the platform is not asked.
   */
  async check(this: Checker, notifyFrontend = true, isPoll = false): Promise<void> {
    this.lastCheckError = null
    if (this.downloading) return
    this._validateCachedState()
    try {
      if (this._offerInstallerOnDisk()) {
        this.pendingManifest = this.coldUpdateInfo && { ...this.coldUpdateInfo }
        return
      }
      const manifest = await this._askForRelease()
      // The operator has begun to download what was offered before.
      if (this.downloading) return
      if (manifest) this._offerRelease(manifest, notifyFrontend, isPoll)
      else this._clearUpdateState()
      this._applyBackoff(manifest !== null)
    } catch (error) {
      this.lastCheckError = (error as Error).message
      console.warn('[Updater] The check failed:', this.lastCheckError)
      this._updateLog('check_failed', { error: this.lastCheckError }, 'warn')
      this._applyBackoff(false)
    }
  },

  /** Null when there is none for this terminal. */
  async _askForRelease(this: Checker): Promise<UpdateManifest | null> {
    const query = new URLSearchParams({
      project_id: this.projectId,
      channel: this.channel,
      current_version: this.currentVersion,
      device_unique_id: this.deviceId,
      platform: 'windows',
      arch: process.arch,
    })
    const address = `${this.platformUrl}/api/platform/update/check?${query}`
    const answer = await this._fetch(address, CHECK_TIMEOUT)
    if (!isRecord(answer) || answer.code !== 200)
      throw new Error((isRecord(answer) && String(answer.message ?? '')) || '更新检查接口失败')
    const { data } = answer
    if (!isRecord(data) || typeof data.hasUpdate !== 'boolean')
      throw new Error('更新检查响应格式错误')
    return data.hasUpdate ? this._validateManifest(data.manifest) : null
  },

  _offerRelease(
    this: Checker,
    manifest: UpdateManifest,
    notifyFrontend: boolean,
    isPoll: boolean,
  ): void {
    const { version, channel } = manifest
    this._updateLog('check_found', { targetVersion: version, channel })
    this._lastDownloadRequest = null
    this.state = UPDATE_STATE.READY
    this._takeRelease(manifest)
    this._saveUpdateMark(manifest)
    if (!notifyFrontend) return
    if (!isPoll) this._sendOrUpdateEvent('update-available', manifest)
    const shown = { ...(this.coldUpdateInfo ?? manifest), _silent: isPoll }
    this._sendOrUpdateEvent('update-mark-shown', shown)
  },

  /** What the program offered when it ended. */
  _restoreOffer(this: Checker): void {
    const mark = this._loadUpdateMark()
    if (!mark) return
    this._takeRelease(mark)
    const { version: targetVersion } = mark
    const filePath = this.coldUpdateInfo?.filePath
    this._sendOrUpdateEvent('update-mark-shown', filePath ? { ...mark, filePath } : mark)
    if (filePath) this._updateLog('restore_ready', { targetVersion, filePath })
  },

  /** Makes a release the one on offer, ready to be installed when its installer is there already. */
  _takeRelease(this: Checker, manifest: UpdateManifest): void {
    this.pendingManifest = manifest
    this.selectedPackage = this._selectBestPackage(manifest)
    const filePath = this._findInstaller(manifest.version)
    this.coldUpdateInfo = filePath
      ? { ...manifest, filePath, fromVersion: this.currentVersion }
      : null
    if (filePath) this.state = UPDATE_STATE.READY_TO_APPLY
  },
}
