import type { AppBridge } from '../../src/preload/app-bridge'
import { bridge, bridgeHas } from '../bridge'
import { t } from '../i18n'
import { useSettingsStore } from '../stores/settings'

/** What the bridge lacks counts as done. */
export const done = async (name: keyof AppBridge, ask: () => Promise<unknown>) =>
  bridgeHas(name) ? ask() : true

/** Both are tried; the old store's orders must not print under the new one. */
export async function clearThisPc() {
  const [config, queue] = await Promise.allSettled([
    done('clearLocalConfig', clearConfig),
    done('clearPrintQueueFiles', () => bridge.clearPrintQueueFiles()),
  ])
  for (const attempt of [config, queue]) if (attempt.status === 'rejected') throw attempt.reason
  if (config.status === 'fulfilled' && config.value === false) {
    throw new Error(t('common.unknownError'))
  }
}

async function clearConfig() {
  const isCleared = await bridge.clearLocalConfig()
  // The operator goes on in his language, and so does the next start.
  if (isCleared) await useSettingsStore().keepLanguage()
  return isCleared
}

/**
 * For a terminal that belongs to no store any more. Both marks together are left by a wipe that the operator
 * had confirmed, and during which the program ended: nobody will ask him again.
 */
export async function finishWipe() {
  try {
    if (!(await bridge.getReinstallMarker()) || !(await bridge.getReinstallBind())) return
    console.warn('[ReinstallChoice] an interrupted wipe is finished')
    await clearThisPc()
    await bridge.clearReinstallMarker()
  } catch (error) {
    console.error('[ReinstallChoice] an interrupted wipe could not be finished:', error)
  }
}
