import { createI18n } from 'vue-i18n'
import deployment from '../deployment.json'
import type { Catalogue } from '../src/i18n/catalogue-keys'
import { withDeploymentValues } from '../src/i18n/deployment-values'

export const DEFAULT_LANGUAGE = 'zh-CN'

const catalogues: Record<string, () => Promise<{ default: object }>> = {
  'zh-CN': () => import('../src/i18n/locales/zh-CN.json'),
  'zh-HK': () => import('../src/i18n/locales/zh-HK.json'),
  'en-US': () => import('../src/i18n/locales/en-US.json'),
  'ja-JP': () => import('../src/i18n/locales/ja-JP.json'),
  'ko-KR': () => import('../src/i18n/locales/ko-KR.json'),
}

export const i18n = createI18n({
  legacy: false,
  locale: DEFAULT_LANGUAGE,
  fallbackLocale: DEFAULT_LANGUAGE,
  warnHtmlMessage: false,
})

/** Shows the page in a language; one without a catalogue, or whose catalogue fails, leaves it as it is. */
export async function showLanguage(language: string) {
  const load = catalogues[language]
  if (!load) return
  try {
    const samples = (await load()).default as Catalogue
    i18n.global.setLocaleMessage(language, withDeploymentValues(samples, deployment.texts) as never)
    i18n.global.locale.value = language as never
    document.documentElement.lang = language
  } catch (error) {
    console.error(`[i18n] ${language} cannot be loaded:`, error)
  }
}
