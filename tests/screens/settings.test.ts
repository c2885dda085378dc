import { expect } from 'vitest'
import type { Cloud } from '../../sim/cloud'
import { deed } from './deed'
import { screen } from './screen'
import type { Setting, Stage } from './studio'

const settings: Setting = { at: '/settings', as: 'demo' }
const openProgram = ({ page }: Stage) => page.locator('.settings nav button').nth(2).click()
const withHours =
  (business_hours_mode: 2 | 3) =>
  ({ store }: Cloud) =>
    void Object.assign(store.stores[0] ?? {}, { business_hours_mode })

screen('settings', {
  'closed, with an update': {
    ...settings,
    clock: '20:00',
    cloud: withHours(2),
    main: { 'get-update-mark': { value: { version: '1.6.0', channel: 'production' } } },
    until: async ({ page }) => {
      await page.locator('.store-status:visible .warning').waitFor()
      await page.locator('.settings nav .news').waitFor()
    },
  },
  'the store pauses': {
    ...settings,
    cloud: withHours(3),
    until: async (stage) => {
      await openProgram(stage)
      await stage.page.locator('.store-hours dl').waitFor()
    },
  },
})

deed('the administration of the store is opened', {
  asks: ['/user/user/get-admin-domain'],
  ...settings,
  first: openProgram,
  act: ({ page }) => page.getByRole('button', { name: '前往后台设置营业时间' }).click(),
  done: ({ page }) =>
    expect
      .poll(() => page.evaluate(() => String(window.fakeMain.sentTo('open-external-url').at(-1))))
      .toMatch(/^https?:.*[?&]redirect=%2Fsystem%2Fstore$/),
})
