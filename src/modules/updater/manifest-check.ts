import { isRecord } from '../../shared/checked-values'
import type { UpdateManifest } from '../../shared/records/update'
import {
  compareVersions,
  isValidVersion,
  validateReleaseVersion,
} from '../../shared/release-version'
import type { UpdateChecker as Checker } from '.'

/** Judges what the release platform, or a file of an earlier run, says of a release. */
export const manifestCheck = {
  /**
   * Gives a copy of the release when it suits this terminal, and fails with the reason otherwise: nothing
   * is offered, kept or installed without it.
   */
  _validateManifest<Release>(this: Checker, manifest: Release): Release & UpdateManifest {
    if (!isRecord(manifest)) throw new Error('更新清单缺失或格式错误')
    const version = manifest.version as string
    validateReleaseVersion(version, this.channel === 'test' ? 'test' : 'prod')

    const expected = {
      channel: this.channel,
      project_id: this.projectId,
      platform: 'windows',
      arch: process.arch,
    }
    for (const [field, value] of Object.entries(expected)) {
      if (Object.hasOwn(manifest, field) && manifest[field] !== value)
        throw new Error(`更新清单不匹配: ${field}`)
    }
    if (compareVersions(version, this.currentVersion) <= 0)
      throw new Error('目标版本必须高于当前版本')
    for (const minimum of [manifest.minRequiredVersion, manifest.min_required_version]) {
      if (minimum === undefined || minimum === null || minimum === '') continue
      if (!isValidVersion(minimum)) throw new Error('更新清单最低版本格式错误')
      if (compareVersions(this.currentVersion, minimum) < 0)
        throw new Error('当前版本低于最低更新要求')
    }
    const release = { ...manifest, version, channel: this.channel }
    if (!this._supportsColdUpdate(release)) throw new Error('仅支持全量更新（cold）')
    return release
  },

  _compareVersions(this: Checker, a: string, b: string): -1 | 0 | 1 {
    return compareVersions(a, b)
  },
}
