import './theme.css'
import { createApp } from 'vue'
import App from './App.vue'
import { DEFAULT_LANGUAGE, i18n, showLanguage } from './i18n'
import { showTheme } from './theme'

async function start() {
  const [config] = await Promise.all([
    window.appBridge?.getLocalConfig(),
    showLanguage(DEFAULT_LANGUAGE),
  ])
  showTheme(config?.is_dark ?? false)
  if (config && config.language !== DEFAULT_LANGUAGE) await showLanguage(config.language)
  window.appBridge?.onThemeChanged((_event, { is_dark }) => showTheme(is_dark))
  createApp(App).use(i18n).mount('#app')
}

void start()
