import './theme.css'
import { ElButton, ElIcon, ElLoading, ElMessageBox, provideGlobalConfig } from 'element-plus'
import { createPinia } from 'pinia'
import { computed, createApp } from 'vue'
import App from './App.vue'
import { bridge } from './bridge'
import { DEFAULT_LANGUAGE, ensureLocale, i18n, isLanguage, kitLocale, showLocale } from './i18n'
import { router } from './shell/router'
import { useSettingsStore } from './stores/settings'

async function start() {
  const app = createApp(App)
  app.component('ElButton', ElButton).component('ElIcon', ElIcon)
  app.use(createPinia()).use(i18n).use(ElLoading).use(ElMessageBox)
  // For the boxes, too, which stand beside the application.
  provideGlobalConfig(
    computed(() => ({ locale: kitLocale.value })),
    app,
    true,
  )

  const settings = useSettingsStore()
  const isKnown = settings.loadFromStorage()
  // A quit empties the browser's storage: then the main process knows how the page looked.
  const synced = settings.syncFromMainConfig()
  await Promise.all([ensureLocale(DEFAULT_LANGUAGE), isKnown || synced])
  await showFirstLanguage(settings.settings.language)

  bridge.onThemeChanged((_event, { is_dark }) =>
    settings.updateSettings({ theme: is_dark ? 'dark' : 'light' }),
  )
  // The page begins at its address's route, which the router reads when it is installed.
  app.use(router).mount('#app')
}

/** The first frame already speaks the operator's language. */
async function showFirstLanguage(language: string) {
  const code = isLanguage(language) ? language : DEFAULT_LANGUAGE
  try {
    await ensureLocale(code)
    showLocale(code)
  } catch (error) {
    console.error(`[i18n] ${code} cannot be loaded:`, error)
    showLocale(DEFAULT_LANGUAGE)
  }
}

void start()
