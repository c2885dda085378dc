/*
 * Tests the settings of the program tab with its composables wired together over one set of
 * fields. Configurations are loaded into these fields, while switches and fields that were left
 * save from them. Each test runs them in an effect scope of its own, which is stopped afterwards
 * together with its watchers. The time given to applyFileConfig says when the answer was asked
 * for, so a time taken before a change plays a late answer. Outcomes are read from the tab, the
 * requests to the cloud and the calls to the main process.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { AppConfig } from '../../../src/shared/records/app-config'
import type { FileConfig } from '../../../src/shared/records/cloud'
import * as feedback from '../../feedback'
import { showLocale, t } from '../../i18n'
import { useSettingsStore } from '../../stores/settings'
import { flushSwitchRetryQueue } from '../../stores/switch-retry'
import { setUpPage } from '../../test-tools/test-page'
import { useConfigurations } from './useConfigurations'
import { useFields } from './useFields'
import { useLanguage } from './useLanguage'
import { useProgramSettings } from './useProgramSettings'
import { useSwitches } from './useSwitches'

const SAVE_SWITCH = '/print/file-config/save-switch-config'
const SAVE_CONFIG = '/print/file-config/save-config'

let page: Awaited<ReturnType<typeof setUpPage>>
let scope: ReturnType<typeof effectScope>
let tab: ReturnType<typeof openTab>
const confirmed = vi.spyOn(feedback, 'confirmed')
const told = {
  success: vi.spyOn(feedback.toast, 'success'),
  error: vi.spyOn(feedback.toast, 'error'),
}

/**
 * Loading, switches and left fields must get the same fields object, since a late configuration is
 * judged by the changes and saves noted there.
 */
function openTab() {
  const { settings, fields } = useProgramSettings()
  const device = () => 'this PC'
  return {
    ...settings,
    ...useConfigurations(fields, settings.fileSettings),
    switches: useSwitches(device, fields),
    leave: useFields(device, fields, settings.fileSettings),
  }
}

beforeEach(async () => {
  page = await setUpPage()
  confirmed.mockReset().mockResolvedValue(true)
  told.success.mockReset()
  told.error.mockReset()
  scope = effectScope()
  // run gives undefined only for a scope that was stopped; this one is new, so the cast holds.
  tab = scope.run(openTab) as typeof tab
})
afterEach(async () => {
  scope.stop()
  // Nothing waits for the next test.
  delete page.cloud.replies[SAVE_SWITCH]
  await flushSwitchRetryQueue()
})

/**
 * The same clock that savedSetting stamps changes and saves with; times from Date.now() could not
 * be compared with those.
 */
const now = () => performance.now()
/**
 * Successes come before errors here, whatever order they were shown in.
 */
const toasts = () => [...told.success.mock.calls, ...told.error.mock.calls].map(([text]) => text)

test('what the cloud leaves out comes from this PC, or is as usual', async () => {
  await page.main.bridge.updateAppConfig({ auto_start: false, close_password: 'a hash' })
  await tab.showLocalConfig()
  expect(tab.programSettings).toMatchObject({ autoStart: false, isVoice: true, autoRetryFailed: 2 })
  expect([tab.securitySettings.closePassword, tab.isLoaded.value]).toEqual(['', false])

  // '0' must read as off, though a non-empty string is truthy. The null of is_voice and the
  // missing auto_start count as not named, so the next source decides.
  const told = { minimize_to_tray: '0', is_dark: 1, is_voice: null, store_name: '大学路店' }
  await tab.applyFileConfig(told as unknown as FileConfig, now())
  // The retry hours have no such fallback: left out by the cloud, they show 0 and not the 2 of
  // this PC.
  expect(tab.programSettings).toEqual({
    minimizeToTray: false,
    autoStart: false,
    checkUpdateOnStartup: true,
    isVoice: true,
    autoRetryFailed: 0,
    computerAlias: '',
  })
  expect([tab.bindingInfo.store_name, tab.isLoaded.value]).toEqual(['大学路店', true])
  expect(useSettingsStore().settings.theme).toBe('dark')
  expect(tab.fileSettings.downloadDir).toBe('C:\\Users\\shop\\Downloads')

  // 0 and an empty text give the usual 30 days, 500 is cut to 365, and the text '12' becomes a
  // number.
  for (const [days, shown] of [
    [0, 30],
    ['', 30],
    [500, 365],
    ['12', 12],
  ] as const) {
    await tab.applyFileConfig({ save_log_days: days, temp_download_dir: 'D:\\orders' }, now())
    expect(tab.fileSettings).toEqual({ downloadDir: 'D:\\orders', saveDays: 7, logSaveDays: shown })
    const folders = { monitorDir: 'D:\\orders', downloadDir: 'D:\\orders' }
    const given = page.main.sentTo('reload-file-cleanup-config').at(-1)
    expect(given).toEqual([{ ...folders, saveDays: 7, logSaveDays: shown }])
  }
})

test('the retry hours that the page shows are in force, also after a new installation', async () => {
  const inForce = async () => (await page.main.bridge.getLocalConfig())?.auto_retry_failed
  await tab.applyFileConfig({ auto_retry_failed: 0 }, now())
  // applyFileConfig does not wait for the main process to take over the hours, so they may arrive
  // a little later.
  await vi.waitFor(async () => expect(await inForce()).toBe(0))

  // What the cloud does not name decides nothing, nor does what it named before a change.
  await page.main.bridge.updateAppConfig({ auto_retry_failed: 2 })
  // The page shows 0 after this, but undefined is no number, so followRetryHours is not called.
  await tab.applyFileConfig({}, now())
  const asked = now()
  tab.programSettings.autoRetryFailed = 4
  await tab.leave.autoRetryFailed.run()
  await tab.applyFileConfig({ auto_retry_failed: 6 }, asked)
  const sent = page.main.sentTo('update-app-config').flat() as Partial<AppConfig>[]
  const hours = sent.map((change) => change.auto_retry_failed)
  // 0 came from the first configuration, 2 from this test and 4 from the field that was left. 6 is
  // absent because it was asked for before 4 was saved.
  expect(hours.filter((value) => value !== undefined)).toEqual([0, 2, 4])
})

test('an answer that was asked for before a change does not undo it', async () => {
  // Three changes are newer than this time, each at another stage: the alias is only typed, the
  // dark theme is being saved to a silent cloud, and the log days are saved.
  const asked = now()
  tab.programSettings.computerAlias = 'Fro'
  tab.uiSettings.darkTheme = true
  tab.fileSettings.logSaveDays = 60
  page.cloud.replies[SAVE_SWITCH] = 'silent'
  const saving = tab.switches.darkTheme.run()
  await tab.leave.logSaveDays.run()
  expect(page.main.sentTo('reload-file-cleanup-config')).toHaveLength(1)

  const old = { alias: 'Back room', is_dark: 0, save_log_days: 30, auto_retry_failed: 3 }
  await tab.applyFileConfig(old, asked)
  // The retry hours were not touched, so the same old answer may still set them to 3.
  expect(tab.programSettings).toMatchObject({ computerAlias: 'Fro', autoRetryFailed: 3 })
  expect([tab.uiSettings.darkTheme, tab.fileSettings.logSaveDays]).toEqual([true, 60])
  expect(document.documentElement.classList.contains('dark')).toBe(true)
  // Still the one call from saving 60; the old answer must not send its 30 days.
  expect(page.main.sentTo('reload-file-cleanup-config')).toHaveLength(1)

  // It still is what the field goes back to.
  confirmed.mockResolvedValue(false)
  // The old answer left 'Fro' in the field but became its saved value, and declining restores
  // that.
  await tab.leave.computerAlias.run()
  expect(tab.programSettings.computerAlias).toBe('Back room')
  void saving
  await tab.applyFileConfig({ alias: 'Till', save_log_days: 20 }, now())
  expect(tab.programSettings.computerAlias).toBe('Till')
  expect([tab.uiSettings.darkTheme, tab.fileSettings.logSaveDays]).toEqual([true, 20])
})

test('a field that was left saves the nearest possible value once it is confirmed', async () => {
  await tab.applyFileConfig({ auto_retry_failed: 2, alias: 'Till' }, now())
  // Out of range goes to the nearest end, 1000 to 999 and -3 to 0; fractions stay, and an emptied
  // field counts as 0.
  for (const [typed, shown] of [
    [2, 2],
    [1000, 999],
    [-3, 0],
    [2.5, 2.5],
    [null, 0],
  ] as const) {
    tab.programSettings.autoRetryFailed = typed
    await tab.leave.autoRetryFailed.run()
    expect(tab.programSettings.autoRetryFailed).toBe(shown)
  }
  const hours = page.cloud.bodiesOf(SAVE_SWITCH).map((body) => body.auto_retry_failed)
  // Five rows but four requests: 2 is what was saved already, so leaving the field sends nothing.
  expect(hours).toEqual([999, 0, 2.5, 0])
  expect(toasts().at(-1)).toBe('失败任务自动重试功能已关闭')

  tab.programSettings.computerAlias = '  Till '
  await tab.leave.computerAlias.run()
  // Trimmed, the text equals the saved 'Till', so there is nothing to save.
  expect(page.cloud.bodiesOf(SAVE_CONFIG)).toEqual([])
  tab.programSettings.computerAlias = ` ${'长'.repeat(60)}`
  await tab.leave.computerAlias.run()
  // The leading space goes first, then the 60 characters are cut to 50.
  const alias = '长'.repeat(50)
  expect(page.cloud.bodiesOf(SAVE_CONFIG)).toEqual([{ alias, device_unique_id: 'this PC' }])

  page.cloud.replies[SAVE_CONFIG] = 'unreachable'
  page.cloud.replies[SAVE_SWITCH] = 'unreachable'
  tab.programSettings.computerAlias = 'Bar'
  tab.programSettings.autoRetryFailed = 8
  tab.fileSettings.logSaveDays = 90
  told.success.mockClear()
  for (const field of Object.values(tab.leave)) await field.run()
  // Alias and hours fall back to what was saved last, the 50 characters and 0, whereas the log
  // days keep the 90 that was typed.
  expect(tab.programSettings).toMatchObject({ computerAlias: alias, autoRetryFailed: 0 })
  expect(tab.fileSettings.logSaveDays).toBe(90)
  const failed = '保存失败，请重试'
  expect(toasts()).toEqual([failed, failed, '文件和日志设置保存失败，请重试'])
})

test('the cloud gets a refused change after the next login, unless a newer one has arrived', async () => {
  // Each body carries one of the two switches. With || a false is_voice would be passed over; ??
  // keeps it.
  const sent = () => page.cloud.bodiesOf(SAVE_SWITCH).map((body) => body.is_voice ?? body.is_dark)
  page.cloud.replies[SAVE_SWITCH] = { success: false, code: 500 }
  tab.programSettings.isVoice = false
  await tab.switches.isVoice.run()
  tab.uiSettings.darkTheme = true
  await tab.switches.darkTheme.run()
  expect([tab.programSettings.isVoice, tab.uiSettings.darkTheme]).toEqual([true, false])
  expect(await page.main.bridge.getLocalConfig()).toMatchObject({ is_voice: true, is_dark: false })
  expect(toasts()).toEqual(['保存失败，请重试', '主题保存失败，请重试'])

  page.cloud.replies[SAVE_SWITCH] = { success: true, code: 200 }
  tab.programSettings.isVoice = false
  await tab.switches.isVoice.run()
  await flushSwitchRetryQueue()
  // Two refused saves, the voice switch saved again, then the retry of the dark theme. The voice
  // change that was refused is not repeated, because the newer save took its place.
  expect(sent()).toEqual([false, true, false, true])
  await flushSwitchRetryQueue()
  // A retry that went through has left the queue, so a second flush sends nothing.
  expect(sent()).toHaveLength(4)
})

test.each([
  ['on disk', { success: true, diskSaved: true }, 'languageSaved'],
  ['refused by the disk', { success: true, diskSaved: false }, 'saveFailed'],
] as const)('a new language is told as saved when it is: %s', async (_, value, text) => {
  const language = scope.run(useLanguage) as ReturnType<typeof useLanguage>
  // success is true in both rows; only diskSaved decides which text is told.
  page.main.instead('update-app-config', { value })
  language.currentLanguage.value = 'en-US'
  await language.change.run()
  expect(toasts()).toEqual([t(`settings.${text}`)])
  expect(language.currentLanguage.value).toBe('en-US')
  // The locale outlives the scope, and other tests compare Chinese texts.
  showLocale('zh-CN')
})
