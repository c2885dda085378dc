import fs from 'node:fs'
import path from 'node:path'
import { getInstallDirectory } from '../../modules/base/resource-path'
import type { UninstallConfig } from '../../shared/bridge/requests'

const HELPER = 'uninstall-helper.exe'

/**
 * Leaves what the uninstall helper needs, and the helper itself, outside the installation. Both ends
 * know this place; it doesn't follow the per-user data folder.
 */
export function saveUninstallConfig(config: UninstallConfig) {
  const folder = path.join(process.env.APPDATA ?? '', 'olvane-tavrik')
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'uninstall-config.json'), JSON.stringify(config, null, 2))
  try {
    const helper = path.join(getInstallDirectory(), HELPER)
    if (fs.existsSync(helper)) fs.copyFileSync(helper, path.join(folder, HELPER))
  } catch (error) {
    console.error('[Main] uninstall helper not copied:', error)
  }
}
