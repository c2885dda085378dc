import type { Language as KitTexts } from 'element-plus/es/locale/index.mjs'
import en from 'element-plus/es/locale/lang/en.mjs'
import { shallowRef } from 'vue'
import { createI18n } from 'vue-i18n'
import type { Catalogue, MessageKey } from '../src/i18n/catalogue-keys'
import { withDeploymentValues } from '../src/i18n/deployment-values'
import { deploymentTexts, readDeploymentTexts } from './deployment-texts'

export const DEFAULT_LANGUAGE = 'zh-CN'

/** The languages to choose from, each in its own words. */
export const LANGUAGE_OPTIONS = [
  { value: 'zh-CN', label: '简体中文' },
  { value: 'zh-HK', label: '繁體中文' },
  { value: 'en-US', label: 'English' },
  { value: 'ja-JP', label: '日本語' },
  { value: 'ko-KR', label: '한국어' },
]

type Loads = () => Promise<[{ default: object }, { default: KitTexts }, unknown?]>

/** Our texts, those of the component kit, and the names of its days and months. */
const catalogues: Record<string, Loads> = {
  'zh-CN': () =>
    Promise.all([
      import('../src/i18n/locales/zh-CN.json'),
      import('element-plus/es/locale/lang/zh-cn.mjs'),
      import('dayjs/locale/zh-cn'),
    ]),
  'zh-HK': () =>
    Promise.all([
      import('../src/i18n/locales/zh-HK.json'),
      import('element-plus/es/locale/lang/zh-hk.mjs'),
      import('dayjs/locale/zh-hk'),
    ]),
  'en-US': () => Promise.all([import('../src/i18n/locales/en-US.json'), { default: en }]),
  'ja-JP': () =>
    Promise.all([
      import('../src/i18n/locales/ja-JP.json'),
      import('./kit/japanese'),
      import('dayjs/locale/ja'),
    ]),
  'ko-KR': () =>
    Promise.all([
      import('../src/i18n/locales/ko-KR.json'),
      import('element-plus/es/locale/lang/ko.mjs'),
      import('dayjs/locale/ko'),
    ]),
}

export const i18n = createI18n({
  legacy: false,
  locale: DEFAULT_LANGUAGE,
  fallbackLocale: DEFAULT_LANGUAGE,
  warnHtmlMessage: false,
})

const kitTexts = new Map<string, KitTexts>()
/** What the component kit says in the present language. */
export const kitLocale = shallowRef<KitTexts>(en)

/** A text in the present language. Whoever shows it follows a change of the language. */
export const t = (key: MessageKey, values: Record<string, unknown> = {}): string =>
  i18n.global.t(key, values)

export const isLanguage = (code: unknown): code is string =>
  typeof code === 'string' && Object.hasOwn(catalogues, code)

export const isLocaleLoaded = (code: string) => kitTexts.has(code)

/** Loads a language once; fails for one without a catalogue, or whose catalogue fails. */
export async function ensureLocale(code: string) {
  if (isLocaleLoaded(code)) return
  if (!isLanguage(code)) throw new Error(`there is no catalogue for ${code}`)
  const [[texts, kit]] = await Promise.all([(catalogues[code] as Loads)(), readDeploymentTexts()])
  const catalogue = withDeploymentValues(texts.default as Catalogue, deploymentTexts())
  i18n.global.setLocaleMessage(code, prepared(catalogue) as never)
  kitTexts.set(code, kit.default)
}

/**
 * Most texts hold neither values nor links. As functions they are neither parsed nor looked up by their
 * whole wording at each use, of which a new language brings thousands at once.
 */
const prepared = (texts: object): object =>
  Object.fromEntries(
    Object.entries(texts).map(([name, text]: [string, string | object]) => {
      if (typeof text === 'object') return [name, prepared(text)]
      return [name, /[@{}|]/.test(text) ? text : () => text]
    }),
  )

export const currentLocale = (): string => i18n.global.locale.value

/** Shows the page in a language that is loaded. */
export function showLocale(code: string) {
  i18n.global.locale.value = code as never
  kitLocale.value = kitTexts.get(code) ?? en
  document.documentElement.lang = code
}
