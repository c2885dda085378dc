import { saveSwitchConfig } from '../../api/terminal'
import { bridge } from '../../bridge'
import {
  dropSwitchRetry,
  olderChangeSent,
  queueSwitchRetry,
  type SwitchRetryEntry,
} from '../../stores/switch-retry'
import { keepLocally, readLocalConfig } from './local-config'

/**
 * Saves a switch or the retry hours, first on this PC, then in the cloud. When either refuses, this PC goes
 * back to its former value; what the cloud refused is sent again after the next login.
 */
export async function saveSwitchSetting(change: SwitchRetryEntry, shownBefore: boolean | number) {
  const { key, value, deviceUniqueId } = change
  const before = (await readLocalConfig())?.[key] ?? shownBefore
  let isKept = false
  try {
    await keepLocally({ [key]: value })
    isKept = true
    await olderChangeSent(key)
    await saveSwitchConfig({ device_unique_id: deviceUniqueId, [key]: value })
    dropSwitchRetry(key)
  } catch (error) {
    await bridge
      .updateAppConfig({ [key]: before })
      .catch((failure) => console.error('[Settings] 后端保存失败后回滚本地配置失败:', failure))
    if (isKept) queueSwitchRetry(change)
    throw error
  }
}
