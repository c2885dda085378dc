import { app } from 'electron'
import { resolveAppEnv } from '../../shared/environment'
import { validateReleaseVersion } from '../../shared/release-version'

export { compareVersions } from '../../shared/release-version'

/** The version that the terminal reports. Only a development run may pretend to be another release. */
export function getEffectiveVersion(): string {
  const pretended = process.env.RELEASE_VERSION
  if (!app.isPackaged && pretended !== undefined)
    return validateReleaseVersion(pretended, resolveAppEnv())
  return app.getVersion()
}
