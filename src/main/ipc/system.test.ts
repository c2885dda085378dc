/*
 * Tests the requests about the terminal itself through the same `ask` that the printing tests use.
 * Handlers are registered once and work on real files in the user data folder, so the tests check
 * both the reply and what is on disk. Autostart is replaced by a mock, and `running` supplies the
 * update checker, printer checker and socket client where a test needs them. The shared settings
 * object is refilled before each test.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { app, shell } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { getLanguage } from '../../shared/messages'
import { printerWatch } from '../printer-watch'
import { DEFAULT_APP_CONFIG, getLocalConfigPath, verifyClosePassword } from '../settings/config'
import { register } from './system'
import { ask, context, openWindow, running } from './test-page'

/**
 * Vitest moves `vi.mock` above the imports, so the mock its factory uses has to be created just as
 * early. A plain constant would not be initialised yet.
 */
const setAutostart = vi.hoisted(() => vi.fn(async (_enable: unknown) => ({ success: true })))
vi.mock('../upkeep/autostart', () => ({ setAutostart, getAutostartStatus: vi.fn() }))
vi.mock('../../business-modules', () => import('../../modules/unified-queue-manager'))

register(context)

const { appConfig } = context
const fileOf = (name: string) => path.join(app.getPath('userData'), name)
const read = (name: string) => fs.readFileSync(fileOf(name), 'utf8')

beforeEach(() => {
  fs.mkdirSync(app.getPath('userData'), { recursive: true })
  // Copies the defaults into the existing object, because the registered handlers hold that very
  // object. A new one would not reach them.
  Object.assign(appConfig, DEFAULT_APP_CONFIG)
  Object.assign(running, { window: null, checker: null, updater: null, client: null })
  // Forgets the recorded calls but keeps the successful default answer.
  setAutostart.mockClear()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
})

test('the first run is completed once, and can start over', async () => {
  const state = { current_step: 2, skipped_steps: [1] }
  expect(await ask('get-onboarding-completed')).toBe(false)
  expect(await ask('set-onboarding-state', state)).toBe(true)
  // An empty state is refused and not written, so the state saved before it is still read back
  // below.
  expect(await ask('set-onboarding-state', null)).toBe(false)
  expect(await ask('get-onboarding-state')).toEqual(state)

  expect(await ask('set-onboarding-completed')).toBe(true)
  const completed = read('.onboarding_completed')
  // Parsing and formatting again gives the same text only if the marker holds a full ISO time.
  expect(new Date(completed).toISOString()).toBe(completed)
  // A text that the program would not write itself shows that the second completion leaves the
  // marker alone. The single autostart call shows that it skips that step too.
  fs.writeFileSync(fileOf('.onboarding_completed'), 'the first time')
  expect(await ask('set-onboarding-completed')).toBe(true)
  expect(read('.onboarding_completed')).toBe('the first time')
  expect(setAutostart.mock.calls).toEqual([[true]])

  expect(await ask('clear-onboarding-completed')).toBe(true)
  expect(await ask('get-onboarding-completed')).toBe(false)
  expect(await ask('get-onboarding-state')).toBeNull()
  // JSON that breaks off halfway, as after an interrupted write, reads as no state.
  fs.writeFileSync(fileOf('.onboarding_state.json'), '{"current')
  expect(await ask('get-onboarding-state')).toBeNull()
})

test('a pending binding keeps its time, or gets the present one', async () => {
  // Fixes the clock, so that the fallback to the present time can be compared exactly.
  vi.setSystemTime(1_700_000_000_000)
  // 0, an empty string and undefined all count as no time given. A given time is stored as it
  // came, as text.
  for (const [given, kept] of [
    ['1600000000000', '1600000000000'],
    [0, '1700000000000'],
    ['', '1700000000000'],
    [undefined, '1700000000000'],
  ]) {
    expect(await ask('set-reinstall-bind', given)).toBe(true)
    expect(read('.reinstall_bind')).toBe(kept)
  }
  vi.useRealTimers()
  // The line end must not become part of the value that the page gets.
  fs.writeFileSync(fileOf('.reinstall_bind'), '123\r\n')
  expect(await ask('get-reinstall-bind')).toBe('123')
  expect(await ask('clear-reinstall-bind')).toBe(true)
  expect(await ask('get-reinstall-bind')).toBeNull()
})

test('settings are converted, applied and saved together', async () => {
  const updater = { start: vi.fn(async () => {}), stop: vi.fn() }
  running.updater = updater
  const switched = vi.spyOn(printerWatch, 'applySourceChange').mockReturnValue(true)
  const sent = openWindow()
  // Values of the wrong type or out of range, as a page could send them. A non-empty string counts
  // as true even when it reads 'false', 0 and null become false, '3' becomes a number, 1 day of
  // logs ends as 30, and the unsupported language ends as Chinese.
  const changes = {
    is_dark: 'false',
    minimize_to_tray: 0,
    check_update_on_startup: null,
    printer_status_source: 'go',
    language: 'fr-FR',
    close_password: ' 12 ',
    auto_retry_failed: '3',
    save_log_days: 1,
  }
  expect(await ask('update-app-config', changes)).toEqual({ success: true, diskSaved: true })
  expect(appConfig).toMatchObject({
    is_dark: true,
    minimize_to_tray: false,
    check_update_on_startup: false,
    is_voice: true,
    printer_status_source: 'go',
    printer_status_source_origin: 'user',
    language: 'zh-CN',
    auto_retry_failed: 3,
    save_log_days: 30,
  })
  expect(JSON.parse(fs.readFileSync(getLocalConfigPath(), 'utf8'))).toEqual(appConfig)
  // The spaces belong to the password; a trimmed one is not accepted.
  expect([verifyClosePassword(' 12 '), verifyClosePassword('12')]).toEqual([true, false])
  expect(updater.stop).toHaveBeenCalledOnce()
  // `auto_start` was not among the changes, so the registration with the system is left alone.
  expect(setAutostart).not.toHaveBeenCalled()

  await ask('update-app-config', {
    is_dark: true,
    printer_status_source: 'LEGACY',
    language: 'ja-JP',
  })
  // The unknown source leaves 'go' in force, while the language in the same request still takes
  // effect.
  expect([appConfig.printer_status_source, getLanguage()]).toEqual(['go', 'ja-JP'])
  // Counted over both updates: the refused source must not trigger a second switch.
  expect(switched.mock.calls).toEqual([['go']])
  expect(sent).toEqual([['theme-changed', { is_dark: true }]])
  // The language is kept outside the settings object, so `beforeEach` doesn't restore it.
  await ask('update-app-config', { language: 'zh-CN' })
  await expect(ask('update-app-config')).rejects.toThrow()
})

test('a failed step costs neither the other settings nor the saving', async () => {
  // Overall success stays true, because the settings were saved; a separate flag reports the
  // autostart step.
  const refused = { success: true, diskSaved: true, autostartFailed: true }
  const message = '开机自启注册表同步失败'
  // Stopping the update checks throws, yet the reply doesn't mention it and the other steps go on.
  running.updater = {
    stop: () => {
      throw new Error('no timer')
    },
  }
  const changes = { auto_start: false, check_update_on_startup: false, is_voice: false }
  setAutostart.mockResolvedValueOnce({ success: false })
  expect(await ask('update-app-config', changes)).toEqual({ ...refused, message })
  // A rejected call has to give the same answer as a reply of `success: false`.
  setAutostart.mockRejectedValueOnce(new Error('no reg'))
  expect(await ask('update-app-config', changes)).toEqual({ ...refused, message })
  expect(JSON.parse(fs.readFileSync(getLocalConfigPath(), 'utf8'))).toMatchObject(changes)
})

test('the task store is emptied in memory and on disk', async () => {
  const { getUnifiedQueueManager } = await import('../../modules/unified-queue-manager')
  const store = getUnifiedQueueManager()
  // Puts a task in first, so that the empty queues below prove a clearing.
  await store.writeQueueData({ queue: [{ id: '1' }], lastUpdated: '' })
  const both = ['print-queue.json cleared', 'print-records.json cleared']
  expect(await ask('clear-print-queue-files')).toEqual(both)
  // Memory and file are checked separately: a store left full in memory could write its old tasks
  // back.
  expect(store.getQueueData().queue).toEqual([])
  expect(JSON.parse(read('print-queue.json')).queue).toEqual([])
})

test('only another store than before resets what is known of the printers', async () => {
  // One list for both methods, so that it also shows their order.
  const calls: string[] = []
  const note = (name: string) => () => void calls.push(name)
  const checker = { startAnew: note('start'), onTerminalReconnect: note('reset') }
  const updater = { setStoreId: vi.fn(), setTerminalId: vi.fn() }
  Object.assign(running, { checker, updater })
  // Only the first '5' starts the patrol. The empty ids neither count as a store nor erase the
  // known one, so the last '5' is no change.
  for (const id of ['', '5', '5', '', '5']) await ask('set-store-id', id)
  expect(calls).toEqual(['start'])
  // Going from '5' to '6' is a real change and causes the reset, not another start.
  expect(await ask('set-store-id', '6')).toEqual({ success: true })
  expect(calls).toEqual(['start', 'reset'])
  expect(updater.setStoreId).toHaveBeenLastCalledWith('6')
  updater.setTerminalId.mockImplementation(() => {
    throw new Error('gone')
  })
  expect(await ask('set-terminal-id', '7')).toEqual({ success: false, error: 'gone' })
})

test('the terminal describes itself and its link', async () => {
  // The getter reads the field, so a version written by the handler is what the checker reports
  // from then on.
  const updater = { currentVersion: '1.0.0', getCurrentVersion: () => updater.currentVersion }
  running.updater = updater
  const version = await ask('get-app-version')
  expect(updater.currentVersion).toBe(version)
  expect(await ask('get-device-info')).toEqual({
    success: true,
    deviceInfo: {
      platform: 'win32',
      arch: process.arch,
      version,
      device_unique_id: expect.stringMatching(/^[0-9a-f]{64}$/),
      computer_name: 'SHOP-PC',
      os_type: 'Windows',
      os_name: 'Windows',
    },
  })
  // No client means not initialised; a client that exists reports its own link state.
  expect(await ask('get-connection-status')).toEqual({ connected: false, initialized: false })
  running.client = { isConnected: true }
  expect(await ask('get-connection-status')).toEqual({ connected: true, initialized: true })
  const config = { ...DEFAULT_APP_CONFIG, __config_corrupted: false }
  expect(await ask('get-local-config')).toMatchObject(config)
})

test('only web addresses are handed to the system, away from the folder that an update moves', async () => {
  const open = vi.spyOn(shell, 'openExternal').mockRejectedValue(new Error('no browser'))
  // Just the first two are web addresses. The second shows that the scheme may be in capitals.
  const addresses = ['https://a.example/x?y=1', 'HTTP://a.example', 'file:///C:/Windows/cmd.exe']
  for (const address of [...addresses, 'ms-settings:', 'C:\\a.exe', '\\\\host\\a.exe', '', null]) {
    expect(await ask('open-external-url', address)).toBeUndefined()
  }
  const elsewhere = { workingDirectory: os.tmpdir() }
  // Two calls for eight requests. The browser's failure stays hidden from the page, as each
  // request answers undefined.
  expect(open.mock.calls).toEqual(addresses.slice(0, 2).map((address) => [address, elsewhere]))
})
