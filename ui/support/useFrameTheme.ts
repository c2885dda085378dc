import { onScopeDispose } from 'vue'
import { keepText } from '../browser-storage'
import { useSettingsStore } from '../stores/settings'

/** Inside the frame of another page, this one follows its theme. */
export function useFrameTheme() {
  const { parent } = window
  if (parent === window) return
  const settings = useSettingsStore()

  function follow({ source, data }: MessageEvent) {
    if (source !== parent || data?.type !== 'theme-change') return
    const theme = data.isDark ? 'dark' : 'light'
    keepText('theme', theme)
    settings.applyTheme(theme)
  }
  window.addEventListener('message', follow)
  onScopeDispose(() => window.removeEventListener('message', follow))
  parent.postMessage({ type: 'getThemeState' }, '*')
}
