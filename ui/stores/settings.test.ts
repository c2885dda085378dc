import { beforeEach, expect, test, vi } from 'vitest'
import { toast } from '../feedback'
import * as i18n from '../i18n'
import { setUpPage } from '../test-tools/test-page'
import { useSettingsStore } from './settings'

let page: Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  page = await setUpPage()
  i18n.showLocale('zh-CN')
  document.documentElement.className = ''
})
const isDark = () => document.documentElement.classList.contains('dark')
const languagesTold = () =>
  page.main
    .sentTo('update-app-config')
    .map(([changes]) => (changes as { language: string }).language)

test('a page begins as it was left, else as the main process remembers it', async () => {
  for (const [kept, read] of [
    [null, false],
    ['{"theme":"dark"', false],
    ['{"theme":"dark"}', true],
  ] as const) {
    localStorage.clear()
    if (kept) localStorage.setItem('app_settings', kept)
    const store = useSettingsStore()
    expect([store.loadFromStorage(), isDark()]).toEqual([read, read])
  }
  expect(useSettingsStore().settings).toMatchObject({ theme: 'dark', language: 'zh-CN' })

  await page.main.bridge.updateAppConfig({ is_dark: false, is_voice: false, language: 'en-US' })
  await useSettingsStore().syncFromMainConfig()
  await expect.poll(i18n.currentLocale).toBe('en-US')
  expect([isDark(), localStorage.getItem('printer_voice_enabled')]).toEqual([false, 'false'])
  expect(JSON.parse(localStorage.getItem('app_settings') ?? '')).toMatchObject({
    theme: 'light',
    language: 'en-US',
  })
})

test('the language chosen last is shown, however slowly the texts of another arrive', async () => {
  const store = useSettingsStore()
  const load = i18n.ensureLocale
  let arrive = () => {}
  const slow = vi.spyOn(i18n, 'ensureLocale').mockImplementationOnce(async (code) => {
    await new Promise<void>((resolve) => {
      arrive = resolve
    })
    await load(code)
  })
  const first = store.updateSettings({ language: 'ja-JP' })
  await store.updateSettings({ language: 'ko-KR' })
  arrive()
  await first
  expect(i18n.currentLocale()).toBe('ko-KR')
  slow.mockRestore()

  const failed = vi.spyOn(toast, 'error').mockReturnValue()
  await store.updateSettings({ language: 'fr-FR' })
  expect([i18n.currentLocale(), failed.mock.calls.length]).toEqual(['ko-KR', 1])
  expect(languagesTold()).toEqual(['ja-JP', 'ko-KR', 'fr-FR'])
})

test('a foreign language in the browser’s storage leaves the operator’s as it is', async () => {
  await page.main.bridge.updateAppConfig({ language: 'ja-JP' })
  localStorage.setItem('app_settings', '{"theme":"dark","language":"xx"}')
  const store = useSettingsStore()
  expect(store.loadFromStorage()).toBe(false)
  await store.syncFromMainConfig()
  await expect.poll(i18n.currentLocale).toBe('ja-JP')
  expect(new Set(languagesTold())).toEqual(new Set(['ja-JP']))
})

test('a start whose language cannot be loaded says so in words', async () => {
  vi.resetModules()
  const fresh = await import('../i18n')
  const { toast: freshToast } = await import('../feedback')
  const told = vi.spyOn(freshToast, 'error').mockReturnValue()
  const { useSettingsStore: useFreshSettings } = await import('./settings')
  const load = fresh.ensureLocale
  vi.spyOn(fresh, 'ensureLocale').mockImplementation(async (code) => {
    if (code === 'ja-JP') throw new Error('a damaged installation')
    await load(code)
  })
  await useFreshSettings().applyLanguage('ja-JP')
  expect(told.mock.calls).toEqual([[i18n.t('settings.languageSwitchFailed')]])
})
