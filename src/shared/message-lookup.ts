import type { Catalogue, MessageKey } from '../i18n/catalogue-keys'
import { readPackagedJson } from './packaged-files'

export const SUPPORTED_LANGUAGES = ['zh-CN', 'zh-HK', 'en-US', 'ja-JP', 'ko-KR'] as const
export type Language = (typeof SUPPORTED_LANGUAGES)[number]
export const DEFAULT_LANGUAGE: Language = 'zh-CN'

/** Families of texts whose last part is a code known at run time only. */
type RunTimeKey = `main.printError.${string}` | `main.breaker.${string}`

export type MessageParams = Record<string, string | number | boolean | null | undefined>

let catalogues: Record<Language, Catalogue> | undefined
let current: Language = DEFAULT_LANGUAGE

/** Loads all languages at the first call and fails when one of them is missing or damaged. */
export function loadCatalogues(): Record<Language, Catalogue> {
  catalogues ??= Object.fromEntries(
    SUPPORTED_LANGUAGES.map((language) => [language, loadCatalogue(language)]),
  ) as Record<Language, Catalogue>
  return catalogues
}

function loadCatalogue(language: Language): Catalogue {
  const file = `src/i18n/locales/${language}.json`
  const catalogue = readPackagedJson(file)
  if (!isGroup(catalogue)) throw new Error(`${file} is missing or damaged: reinstall the program`)
  return catalogue as Catalogue
}

/** The text of a key in the current language, else in Chinese, else the empty text. */
export function t(key: MessageKey | RunTimeKey, params: MessageParams = {}): string {
  const { [current]: chosen, [DEFAULT_LANGUAGE]: fallback } = loadCatalogues()
  const text = resolveKey(chosen, key) ?? resolveKey(fallback, key)
  if (text === undefined) {
    console.warn(`[i18n-main] 缺失翻译 key: ${key}`)
    return ''
  }
  return fillIn(text, params)
}

/** Replaces every `{name}`. The value is put in as it is, whatever signs it holds. */
export function fillIn(text: string, params: MessageParams): string {
  return Object.entries(params).reduce(
    (filled, [name, value]) => filled.replaceAll(`{${name}}`, () => String(value ?? '')),
    text,
  )
}

export function normalizeLanguage(language: unknown): Language {
  return SUPPORTED_LANGUAGES.find((supported) => supported === language) ?? DEFAULT_LANGUAGE
}

export function setLanguage(language: unknown): void {
  current = normalizeLanguage(language)
}

export const initLanguage = setLanguage

export function getLanguage(): Language {
  return current
}

function resolveKey(catalogue: unknown, key: string): string | undefined {
  const flat = member(catalogue, key)
  const found = typeof flat === 'string' ? flat : key.split('.').reduce(member, catalogue)
  return typeof found === 'string' ? found : undefined
}

function member(group: unknown, name: string): unknown {
  return isGroup(group) && Object.hasOwn(group, name) ? group[name] : undefined
}

function isGroup(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
