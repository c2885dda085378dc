import { readonly, ref } from 'vue'
import { boundLogDays } from '../../../src/shared/log-retention'
import type { AppConfig, SwitchConfig } from '../../../src/shared/records/app-config'
import type { FileConfig } from '../../../src/shared/records/cloud'
import { newestOnly } from '../../actions'
import { bridge } from '../../bridge'
import { isOn } from '../../is-on'
import { useBusinessHoursStore } from '../../stores/business-hours'
import { mirrorVoice, useSettingsStore } from '../../stores/settings'
import { cleanupOptions } from './cleanup-options'
import { keepLocally, readLocalConfig } from './local-config'
import type { FileSettings } from './program-settings'
import type { SettingFields } from './useProgramSettings'

/** What counts where neither the cloud nor this PC names a switch. */
const usual: SwitchConfig = {
  minimize_to_tray: true,
  check_update_on_startup: true,
  auto_start: true,
  is_dark: false,
  is_voice: true,
}
const switchKeys = Object.keys(usual) as (keyof SwitchConfig)[]

type Flags = Partial<Record<keyof SwitchConfig, unknown>> | null

/** Shows what this PC remembers, and what the cloud tells as soon as it does. */
export function useConfigurations(fields: SettingFields, files: FileSettings) {
  const hours = useBusinessHoursStore()
  const page = useSettingsStore()
  /** whether the cloud has told its settings */
  const isLoaded = ref(false)
  const ask = newestOnly()

  function loadSwitches(askedAt: number, ...sources: Flags[]) {
    for (const key of switchKeys) {
      const named = sources.find((source) => (source?.[key] ?? null) !== null)
      fields[key].load(isOn((named ?? usual)[key]), askedAt)
    }
  }

  /** While the cloud is silent, the settings that drive the program. Its password is a hash: never shown. */
  async function showLocalConfig() {
    const isNewest = ask()
    const askedAt = performance.now()
    const config = await readLocalConfig()
    if (!config || !isNewest()) return
    loadSwitches(askedAt, config)
    fields.auto_retry_failed.load(Number(config.auto_retry_failed) || 0, askedAt)
    fields.save_log_days.load(boundLogDays(config.save_log_days), askedAt)
  }

  async function applyFileConfig(config: FileConfig, askedAt: number) {
    const isNewest = ask()
    if (config.business_hours_mode || config.business_hours) hours.loadFromStoreConfig(config)
    for (const key of ['close_password', 'alias', 'company_name', 'store_name'] as const) {
      fields[key].load(String(config[key] ?? ''), askedAt)
    }
    const local = await readLocalConfig()
    if (!isNewest()) return
    loadSwitches(askedAt, config, local)
    void page.updateSettings({ theme: fields.is_dark.value ? 'dark' : 'light' })
    fields.auto_retry_failed.load(Number(config.auto_retry_failed) || 0, askedAt)
    if (local && isNumber(config.auto_retry_failed)) void followRetryHours(local, askedAt)
    mirrorVoice(fields.is_voice.value)
    hours.loadConfig(config)

    const folder = config.temp_download_dir || config.auto_print_dir
    if (folder) files.downloadDir = folder
    else if (!isLoaded.value) files.downloadDir = await defaultFolder()
    if (!isNewest()) return
    files.saveDays = Number(config.save_days ?? files.saveDays)
    fields.save_log_days.load(boundLogDays(config.save_log_days), askedAt)
    isLoaded.value = true
    // What the operator has saved since is there already.
    if (fields.save_log_days.isNewerThan(askedAt)) return
    bridge
      .reloadFileCleanupConfig(cleanupOptions(files, fields.save_log_days.saved))
      .catch((error) => console.warn('[Settings] 同步文件清理配置到主进程失败:', error))
  }

  /**
   * A program that was installed anew has hours of its own, and no login brings those of the cloud: failed
   * orders would print again while the page says that they do not.
   */
  async function followRetryHours(local: AppConfig, askedAt: number) {
    const { saved, isNewerThan } = fields.auto_retry_failed
    if (saved === local.auto_retry_failed || isNewerThan(askedAt)) return
    await keepLocally({ auto_retry_failed: saved }).catch((error) =>
      console.warn('[Settings] the retry hours of the cloud are not in force:', error),
    )
  }

  return { isLoaded: readonly(isLoaded), showLocalConfig, applyFileConfig }
}

const isNumber = (value: unknown) => !Number.isNaN(Number.parseFloat(String(value)))

async function defaultFolder(): Promise<string> {
  try {
    const reply = await bridge.getDefaultDownloadPath()
    return (reply.success && reply.path) || ''
  } catch (error) {
    console.error('[Settings] 获取默认下载路径失败:', error)
    return ''
  }
}
