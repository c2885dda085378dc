import { reactive, toRef } from 'vue'
import { startSettings } from './program-settings'
import { savedSetting } from './saved-setting'

export type SettingFields = ReturnType<typeof useProgramSettings>['fields']

/** What the cards edit, and the same settings by the names that the cloud has for them. */
export function useProgramSettings() {
  const settings = reactive(startSettings())
  const { programSettings: program, bindingInfo: binding } = settings
  const fields = {
    minimize_to_tray: savedSetting(toRef(program, 'minimizeToTray')),
    check_update_on_startup: savedSetting(toRef(program, 'checkUpdateOnStartup')),
    auto_start: savedSetting(toRef(program, 'autoStart')),
    is_voice: savedSetting(toRef(program, 'isVoice')),
    is_dark: savedSetting(toRef(settings.uiSettings, 'darkTheme')),
    auto_retry_failed: savedSetting(toRef(program, 'autoRetryFailed')),
    alias: savedSetting(toRef(program, 'computerAlias')),
    save_log_days: savedSetting(toRef(settings.fileSettings, 'logSaveDays')),
    close_password: savedSetting(toRef(settings.securitySettings, 'closePassword')),
    company_name: savedSetting(toRef(binding, 'company_name')),
    store_name: savedSetting(toRef(binding, 'store_name')),
  }
  return { settings, fields }
}
