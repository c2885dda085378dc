import { defineStore } from 'pinia'
import { ref } from 'vue'
import { bridge } from '../bridge'
import { keepRecord, keepText, keptRecord } from '../browser-storage'
import { toast } from '../feedback'
import {
  currentLocale,
  DEFAULT_LANGUAGE,
  ensureLocale,
  isLanguage,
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
    // The main process knows the operator's language, and would take over a foreign one from here.
    if (!kept || (kept.language && !isLanguage(kept.language))) return false
    settings.value = { ...defaults(), ...kept }
    applyTheme(settings.value.theme)
    if (kept.language) void applyLanguage(kept.language)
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

  /** Completes when a language among the changes is shown; false when it is not, or not for the next start. */
  async function updateSettings(changes: Partial<AppSettings>): Promise<boolean> {
    settings.value = { ...settings.value, ...changes } as AppSettings
    saveToStorage()
    if (changes.theme) applyTheme(changes.theme)
    return changes.language ? applyLanguage(changes.language) : true
  }

  function applyTheme(theme: string) {
    const isDark = theme === 'dark'
    document.documentElement.classList.toggle('dark', isDark)
    document.documentElement.classList.toggle('dark-theme', isDark)
    document.body.classList.toggle('dark-theme', isDark)
  }

  /**
   * Completes when the page speaks the language, or keeps its own because the texts do not load. Tells whether
   * it does, and whether the main process has it on disk: a quit forgets what the page keeps.
   */
  async function applyLanguage(code: string): Promise<boolean> {
    wanted = code
    const onDisk = keepLanguage(code)
    try {
      if (!isLocaleLoaded(code)) await ensureLocale(code)
      if (wanted === code && currentLocale() !== code) showLocale(code)
      return await onDisk
    } catch (error) {
      console.error('切换语言失败，语言包加载异常:', error)
      // At the start no text is there yet.
      await ensureLocale(DEFAULT_LANGUAGE).catch(() => {})
      if (isLocaleLoaded(DEFAULT_LANGUAGE)) toast.error(t('settings.languageSwitchFailed'))
      return false
    }
  }

  /** For the main process's own texts, and for the next start. Whether that worked. */
  const keepLanguage = (language = settings.value.language) =>
    bridge.updateAppConfig({ language }).then(
      ({ diskSaved }) => diskSaved !== false,
      () => false,
    )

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
    keepLanguage,
    toggleTheme,
    resetSettings,
  }
})
