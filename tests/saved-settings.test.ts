/*
 * Changes each setting on the page under four situations and compares what the page tells and
 * shows with what the cloud and the local file hold. The situations begin a fault before the
 * change and end it once the message is up, so reading is never disturbed by it. Outcomes and
 * expectations gather in two records under the same keys and are compared once at the end, which
 * shows all deviations together. The settings run one after another on one page, each starting
 * from what the last situation left.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Terminal as CloudRecord } from '../sim/cloud/shop'
import { startShop } from '../sim/shop'
import { addCommandFault, changeWindowsState, readWindowsState } from '../sim/windows/state'
import { matchesPassword } from '../src/main/closing/close-password'
import { picture } from './pictures'
import { openLoggedIn } from './program'
import { dataFolder, readData } from './state'

const SAVE_SWITCH = '/print/file-config/save-switch-config'
const RUN = 'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'

const switches = {
  minimize_to_tray: '最小化到系统托盘',
  check_update_on_startup: '启动时检查更新',
  auto_start: '开机自启动',
  is_voice: '语音提醒',
  is_dark: '深色主题',
}
const settings = [...Object.keys(switches), 'auto_retry_failed', 'close_password'] as const

/** A control of the page: how it is changed, and what it shows. */
function controlOf(page: Page, key: string) {
  if (key in switches) {
    const control = page.getByRole('switch', { name: switches[key as keyof typeof switches] })
    return { change: () => control.press('Space'), read: () => control.isChecked() }
  }
  const label = key === 'close_password' ? '关闭密码' : '失败任务自动重试'
  const field = page.getByLabel(label, { exact: true })
  // Counts over all situations of one control, so the fields get 11, 22, 33 and 44. A repeated
  // value would make isChanged false even when saving works.
  let times = 0
  return {
    async change() {
      times += 1
      await field.fill(String(times * 11))
      await field.press('Tab')
      const button = key === 'close_password' ? '保存密码' : '确定'
      await page.getByRole('button', { name: button, exact: true }).click()
    },
    // The retry setting is compared strictly with stored numbers, so the field's text becomes a
    // number. The password stays text.
    read: async () =>
      key === 'close_password' ? field.inputValue() : Number(await field.inputValue()),
  }
}

test('a setting holds everywhere once the page says so, whatever refuses it', async () => {
  const { cloud, pc, terminal, stop } = await startShop()
  const page = await terminal.page('澜舟印坊')
  await page.getByRole('navigation').waitFor()
  // The cloud must know the very token that openLoggedIn puts into the page's storage.
  cloud.store.sessions.push({ token: 'a login', username: 'demo' })
  // Installed before the reload in openLoggedIn, so that the page's timers can be skipped later
  // on.
  await page.clock.install()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await openLoggedIn(page, '#/settings')
  await page.getByRole('button', { name: '程序设置' }).click()
  await expect.poll(() => page.getByLabel('日志保存时间').isEnabled()).toBe(true)

  const blockade = path.join(dataFolder(pc), 'local-config.json.tmp')
  const situations = {
    'a good day': { begin() {}, end() {}, refuses: () => false },
    'the cloud refuses': {
      begin: () => cloud.answer(SAVE_SWITCH, { status: 500 }),
      end: () => cloud.answer(SAVE_SWITCH),
      refuses: () => true,
    },
    'the disk refuses': {
      // A folder in the place of the temporary file makes writing that file fail. It has to be
      // gone again before the next situation.
      begin: () => fs.mkdirSync(blockade),
      end: () => fs.rmdirSync(blockade),
      refuses: () => true,
    },
    'the registry refuses': {
      begin: () => addCommandFault(pc.windows, { command: 'reg', exitCode: 1, stderr: '拒绝访问' }),
      end: () => changeWindowsState(pc.windows, 'faults', () => []),
      // Only the autostart setting needs the registry; the others are expected to be saved in
      // spite of this fault.
      refuses: (key: string) => key === 'auto_start',
    },
  }

  const outcomes: Record<string, unknown> = {}
  const expected: Record<string, unknown> = {}
  for (const key of settings) {
    const control = controlOf(page, key)
    for (const [name, { begin, end, refuses }] of Object.entries(situations)) {
      const before = await control.read()
      begin()
      await control.change()
      // Waits for a message of either kind. Its class names then tell an error from a success.
      const toast = await page.waitForFunction(
        () => document.querySelector('.el-message')?.className,
      )
      const hasFailed = String(await toast.jsonValue()).includes('error')
      if (hasFailed && key === 'is_dark') await picture(page, 'a setting is not saved')
      end()
      const shown = await control.read()
      const local = readData(pc, 'local-config.json')[key]
      const [record] = cloud.store.terminals as [CloudRecord]
      const kept = record[key as keyof CloudRecord]
      // The cloud's password equals the typed one, while the local value is checked through
      // matchesPassword. A switch may be kept in the cloud as something other than a boolean,
      // hence Boolean(kept); the local file must match exactly.
      const places =
        key === 'close_password'
          ? [kept === shown, matchesPassword(String(shown), local)]
          : [typeof shown === 'boolean' ? Boolean(kept) === shown : kept === shown, local === shown]
      outcomes[`${key}, ${name}`] = {
        told: hasFailed ? 'failed' : 'saved',
        isChanged: shown !== before,
        isSameEverywhere: places.every(Boolean),
      }
      const fails = refuses(key)
      const staysTyped = key === 'close_password'
      // After a refusal a switch or the retry number goes back: unchanged, and the same
      // everywhere. The password field keeps what was typed, so for it isChanged is true and
      // isSameEverywhere false.
      expected[`${key}, ${name}`] = {
        told: fails ? 'failed' : 'saved',
        isChanged: !fails || staysTyped,
        isSameEverywhere: !fails || !staysTyped,
      }
      // The message must be gone before the next change, or the next wait would find this old one
      // and take its result.
      await page.clock.fastForward(5000)
      await page.waitForFunction(() => !document.querySelector('.el-message'))
    }
  }
  expect(outcomes).toEqual(expected)
  // Autostart was changed several times, with refusals among them; the registry entry must agree
  // with the setting that is left.
  const startsWithWindows = '澜舟印坊' in (readWindowsState(pc.windows, 'registry')[RUN] ?? {})
  expect(startsWithWindows).toBe(readData(pc, 'local-config.json').auto_start)
  await stop()
})
