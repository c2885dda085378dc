import { expect, test } from 'vitest'
import { terminalOf } from '../../sim/cloud/terminals'
import { DEVICE } from '../../ui/test-tools/usual-answers'
import { deed } from './deed'
import { screen } from './screen'
import { openScreen, type Stage, toastCame } from './studio'

const open = async ({ page }: Stage) => {
  await page.locator('.settings nav button').nth(2).click()
  await page.locator('.program').waitFor()
}
const at = { at: '/settings', as: 'demo' }

screen('program', {
  'the settings of this PC': {
    ...at,
    clock: '17:15',
    cloud: ({ store }) => Object.assign(store.stores[0] ?? {}, { business_hours_mode: 2 }),
    async until(stage) {
      await open(stage)
      await stage.page.locator('.store-hours dd').nth(1).waitFor()
    },
  },
  'security and the store': {
    ...at,
    async until(stage) {
      await open(stage)
      await stage.page.getByText('大学路店').last().scrollIntoViewIfNeeded()
    },
  },
  'the cloud is away': {
    ...at,
    config: { is_voice: false, auto_retry_failed: 5 },
    cloud: (cloud) => cloud.answer('/print/file-config/get-config', { status: 500 }),
    async until(stage) {
      await open(stage)
      await stage.page.getByRole('spinbutton').first().scrollIntoViewIfNeeded()
    },
  },
  'a switch is refused': {
    ...at,
    cloud: (cloud) => cloud.answer('/print/file-config/save-switch-config', { status: 500 }),
    async until(stage) {
      await open(stage)
      await stage.page.getByRole('switch').first().press('Space')
      // Under the pointer the toast stays.
      await stage.page.locator('.el-message--error').hover()
    },
  },
  'new hours are confirmed': {
    ...at,
    async until(stage) {
      await open(stage)
      await stage.page.locator('.el-input-number__increase').first().click()
      await stage.page.locator('.program h1').click()
      await stage.page.getByRole('dialog').waitFor()
    },
  },
  'the store is to be left': {
    ...at,
    async until(stage) {
      await open(stage)
      await stage.page.locator('.binding button').click()
      await stage.page.getByRole('dialog').waitFor()
    },
  },
})

const ready = async (stage: Stage) => {
  await open(stage)
  await stage.page.getByText('青石数码图文').waitFor()
}
const saved = (stage: Stage) => toastCame(stage, 'success')

deed('a switch is turned', {
  asks: ['/print/file-config/save-switch-config'],
  ...at,
  first: ready,
  act: ({ page }) => page.getByRole('switch', { name: '语音提醒' }).press('Space'),
  done: saved,
})
deed('the PC gets an alias', {
  asks: ['/print/file-config/save-config'],
  ...at,
  first: ready,
  async act({ page }) {
    await page.getByRole('dialog').waitFor({ state: 'detached' }) // the question of the last attempt
    const alias = page.getByRole('textbox', { name: '电脑别名' })
    await alias.fill('前台')
    await alias.press('Tab')
    await page.getByRole('button', { name: '确定' }).click()
  },
  done: saved,
})
deed('the PC leaves its store', {
  asks: ['/print/terminal-unbind/app-unbind'],
  ...at,
  first: ready,
  async act({ page }) {
    await page.getByRole('button', { name: '解绑' }).click()
    await page.getByRole('button', { name: '是' }).click()
  },
  done: ({ page }) => page.waitForURL(/#\/login$/),
})

test('0 days of log mean the usual 30, not one', async () => {
  const stage = await openScreen({
    ...at,
    cloud: ({ store }) => Object.assign(terminalOf(store, DEVICE) ?? {}, { save_log_days: 90 }),
  })
  await ready(stage)
  const days = stage.page.getByRole('spinbutton', { name: '日志保存时间' })
  await expect.poll(() => days.inputValue()).toBe('90')
  await days.fill('0')
  await days.press('Tab')
  await stage.page.getByRole('dialog').getByText('从 90 天变更为 30 天').waitFor()
  await stage.close()
})
