import type { ColdUpdateInfo, UpdateManifest } from '../../shared/records/update'
import type { UpdateChecker as Checker } from '.'
import { NO_PROGRESS, UPDATE_STATE } from './constants'

/**
 * What the checker remembers of a release. The running version and the files can change meanwhile, so it
 * is judged anew before each use.
 */
export const cachedState = {
  /** Tells whether all of it still holds; otherwise nothing of it is left. */
  _validateCachedState(this: Checker): boolean {
    try {
      if (this.pendingManifest) {
        this.pendingManifest = this._validateManifest(this.pendingManifest)
        this.selectedPackage = this._selectBestPackage(this.pendingManifest)
      }
      if (this.coldUpdateInfo) {
        const release = this._findRelease(this.coldUpdateInfo.version)
        // An unusable mark has taken everything with it.
        if (!this.coldUpdateInfo) return false
        const info: ColdUpdateInfo = { ...release, ...this.coldUpdateInfo }
        this.coldUpdateInfo = this._validateManifest(asFullPackage(info))
      }
      if (this._lastDownloadRequest) {
        const manifest = this._validateManifest(this._lastDownloadRequest.manifest)
        this._lastDownloadRequest = { manifest, pkg: this._selectBestPackage(manifest) }
      }
      return true
    } catch (error) {
      console.warn('[Updater] The known release is dropped:', (error as Error).message)
      this._clearUpdateState()
      return false
    }
  },

  /** The release of this version that is on offer, or was when the program ended. */
  _findRelease(this: Checker, version: string): UpdateManifest | null {
    if (this.pendingManifest?.version === version) return this.pendingManifest
    const mark = this._loadUpdateMark()
    return mark?.version === version ? mark : null
  },

  _clearUpdateState(this: Checker): void {
    this.pendingManifest = null
    this.selectedPackage = null
    this.coldUpdateInfo = null
    this._lastDownloadRequest = null
    this._pendingEvents.clear()
    this.downloadProgress = NO_PROGRESS
    this._updateStartedAt = null
    this.state = UPDATE_STATE.IDLE
    this._clearUpdateMark()
  },

  getManifest(this: Checker): UpdateManifest | null {
    this._validateCachedState()
    return this.pendingManifest
  },
}

/** Only a full package is ever downloaded; one that says so itself, in `packages`, stays as it is. */
const asFullPackage = (info: ColdUpdateInfo) =>
  info.packages ? info : { updateType: 'cold', ...info }
