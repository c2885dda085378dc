import { bridge } from '../bridge'

/** The release history, which the main process asks of the release platform. */
export const fetchUpdateVersions = async (
  currentVersion: string,
  platform = 'windows',
  arch = 'x64',
  limit = 20,
) => bridge.getUpdateVersions({ currentVersion, platform, arch, limit })

export const fetchLatestVersion = async (platform = 'windows', arch = 'x64') =>
  bridge.getLatestVersion({ platform, arch })
