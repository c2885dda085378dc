import type { MessageKey } from '../../../src/i18n/catalogue-keys'
import type { SwitchConfig } from '../../../src/shared/records/app-config'
import { useAction } from '../../actions'
import { toast } from '../../feedback'
import { t } from '../../i18n'
import { mirrorVoice, useSettingsStore } from '../../stores/settings'
import { saveSwitchSetting } from './save-switch-setting'
import type { SettingFields } from './useProgramSettings'

interface Switch {
  /** what the page itself does with the position, before it is saved and when it is turned back */
  apply?: (isOn: boolean) => void
  /** says that it is saved */
  tell: (isOn: boolean) => void
  failed: MessageKey
}

/** "… has been enabled" */
export const tellState = (feature: MessageKey, state: string) =>
  toast.success(t('settings.featureStateChanged', { feature: t(feature), state }))

/** The five switches that this PC and the cloud share. One that cannot be saved is turned back. */
export function useSwitches(device: () => string, fields: SettingFields) {
  const page = useSettingsStore()

  const useSwitch = (key: keyof SwitchConfig, { apply, tell, failed }: Switch) =>
    useAction(async () => {
      const setting = fields[key]
      const isOn = setting.value
      apply?.(isOn)
      try {
        const change = { key, value: isOn, deviceUniqueId: device() }
        await setting.save(() => saveSwitchSetting(change, setting.saved))
      } catch (error) {
        console.error(`[Settings] ${key} is not saved:`, error)
        setting.restore()
        apply?.(setting.saved)
        return toast.error(t(failed))
      }
      tell(isOn)
    })

  const named = (feature: MessageKey, failed: MessageKey = 'settings.saveFailed'): Switch => ({
    tell: (isOn) => tellState(feature, t(isOn ? 'settings.enabled' : 'settings.disabled')),
    failed,
  })

  const voice = named('settings.voiceAlert')
  return {
    minimizeToTray: useSwitch('minimize_to_tray', named('settings.minimizeToTray')),
    checkUpdateOnStartup: useSwitch(
      'check_update_on_startup',
      named('settings.checkUpdateOnStartup'),
    ),
    autoStart: useSwitch('auto_start', named('settings.autoStart', 'settings.setAutoStartFailed')),
    isVoice: useSwitch('is_voice', {
      ...voice,
      tell(isOn) {
        mirrorVoice(isOn)
        voice.tell(isOn)
      },
    }),
    darkTheme: useSwitch('is_dark', {
      apply: (isOn) => void page.updateSettings({ theme: isOn ? 'dark' : 'light' }),
      tell(isOn) {
        const theme = t(isOn ? 'common.dark' : 'common.light')
        toast.success(t('settings.themeChanged', { theme }))
      },
      failed: 'settings.saveThemeFailed',
    }),
  }
}
