import { defineStore } from 'pinia'
import { ref } from 'vue'
import { bridge } from '../bridge'
import { keepRecord, keepText, keptRecord } from '../browser-storage'
import { toast } from '../feedback'
import {
  currentLocale,
  DEFAULT_LANGUAGE,
  ensureLocale,
  isLocaleLoaded,
  showLocale,
  t,
} from '../i18n'

export interface AppSettings {
  /** "dark" is dark, everything else light */
  theme: string
  language: string
  autoStart: boolean
  minimizeToTray: boolean
  checkUpdateOnStartup: boolean
  /** what older versions kept here as well; it travels along unread */
  [field: string]: unknown
}

const defaults = (): AppSettings => ({
  theme: 'light',
  language: DEFAULT_LANGUAGE,
  autoStart: true,
  minimizeToTray: true,
  checkUpdateOnStartup: true,
})

/** The main process decides whether alerts are spoken; nothing depends on this copy. */
export function mirrorVoice(isOn: boolean) {
  try {
    keepText('printer_voice_enabled', String(isOn))
  } catch {}
}

/** The page's copy of how it looks, kept so that the next start shows it before anybody is asked. */
export const useSettingsStore = defineStore('settings', () => {
  const settings = ref(defaults())
  /** the language chosen last: a catalogue that loads slowly must not replace a newer choice */
  let wanted = DEFAULT_LANGUAGE

  function saveToStorage() {
    try {
      keepRecord('app_settings', settings.value)
    } catch (error) {
      console.error('保存设置失败:', error)
    }
  }

  /** Whether there was something to read. */
  function loadFromStorage(): boolean {
    const kept = keptRecord('app_settings', (error) => console.error('加载设置失败:', error))
    if (!kept) return false
    settings.value = { ...defaults(), ...kept }
    applyTheme(settings.value.theme)
    void applyLanguage(settings.value.language)
    return true
  }

  async function syncFromMainConfig(): Promise<void> {
    try {
      const config = await bridge.getLocalConfig()
      if (!config) return
      void updateSettings({
        theme: config.is_dark ? 'dark' : 'light',
        autoStart: config.auto_start !== false,
        minimizeToTray: config.minimize_to_tray !== false,
        checkUpdateOnStartup: config.check_update_on_startup !== false,
        ...(config.language && { language: config.language }),
      })
      mirrorVoice(config.is_voice !== false)
    } catch (error) {
      console.error('从主进程配置同步设置失败:', error)
    }
  }

  /** Completes when a language among the changes is shown, or has failed to load. */
  async function updateSettings(changes: Partial<AppSettings>): Promise<void> {
    settings.value = { ...settings.value, ...changes } as AppSettings
    saveToStorage()
    if (changes.theme) applyTheme(changes.theme)
    if (changes.language) await applyLanguage(changes.language)
  }

  function applyTheme(theme: string) {
    const isDark = theme === 'dark'
    document.documentElement.classList.toggle('dark', isDark)
    document.documentElement.classList.toggle('dark-theme', isDark)
    document.body.classList.toggle('dark-theme', isDark)
  }

  /** Completes when the page speaks the language, or keeps its own because the texts do not load. */
  async function applyLanguage(code: string): Promise<void> {
    wanted = code
    void bridge.updateAppConfig({ language: code }).catch(() => {})
    try {
      if (!isLocaleLoaded(code)) await ensureLocale(code)
      if (wanted === code && currentLocale() !== code) showLocale(code)
    } catch (error) {
      console.error('切换语言失败，语言包加载异常:', error)
      toast.error(t('settings.languageSwitchFailed'))
    }
  }

  const toggleTheme = () =>
    updateSettings({ theme: settings.value.theme === 'dark' ? 'light' : 'dark' })

  const resetSettings = () => updateSettings(defaults())

  loadFromStorage()
  return {
    settings,
    loadFromStorage,
    syncFromMainConfig,
    saveToStorage,
    updateSettings,
    applyTheme,
    applyLanguage,
    toggleTheme,
    resetSettings,
  }
})
