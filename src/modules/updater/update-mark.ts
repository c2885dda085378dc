import type { ColdUpdateInfo, UpdateManifest } from '../../shared/records/update'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'
import type { UpdateChecker as Checker } from '.'
import { removeFile } from './download'

/** The release alone: whether its installer is there has to be looked up each time. */
export function withoutInstaller(release: UpdateManifest): UpdateManifest {
  const { filePath, fromVersion, ...alone } = release as Partial<ColdUpdateInfo> & UpdateManifest
  return alone
}

/** Keeps the release on offer across restarts. */
export const updateMark = {
  /** Fails when the release is refused. */
  _saveUpdateMark(this: Checker, manifest: UpdateManifest): void {
    const release = withoutInstaller(this._validateManifest(manifest))
    const mark = { ...release, markedAt: new Date().toISOString() }
    try {
      writeStateFileSync(this.updateMarkPath, JSON.stringify(mark, null, 2))
    } catch (error) {
      console.error('[Updater] The release was not noted for the next start:', error)
    }
  },

  /** A mark that does not hold any more takes everything with it that is known of the release. */
  _loadUpdateMark(this: Checker): UpdateManifest | null {
    const reading = readJsonFile(this.updateMarkPath)
    if (reading.state === 'missing') return null
    try {
      if (reading.state === 'read') return this._validateManifest(reading.value)
      console.warn('[Updater] The noted release cannot be read:', reading)
    } catch (error) {
      console.warn('[Updater] The noted release is dropped:', (error as Error).message)
    }
    this._clearUpdateState()
    return null
  },

  _clearUpdateMark(this: Checker): void {
    removeFile(this.updateMarkPath)
  },

  getUpdateMark(this: Checker): UpdateManifest | null {
    return this._loadUpdateMark()
  },
}
