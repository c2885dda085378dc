import { expect, test } from 'vitest'
import type { Cloud } from '../../sim/cloud'
import { deed } from './deed'
import { screen } from './screen'
import { openScreen, type Setting, type Stage } from './studio'

const documents: Setting = { at: '/settings', as: 'demo' }

const rows = ({ page }: Stage) => page.locator('main li:visible')
const dialog = ({ page }: Stage) => page.getByRole('dialog')
const openPhotos = ({ page }: Stage) =>
  page.getByRole('button', { name: /照片|photo|写真|사진/i }).click()

/** A shop in which every trait and trouble of a printer occurs. */
function troubles({ store }: Cloud) {
  const [laser, colour, shared] = store.printers
  Object.assign(laser ?? {}, { error_status: 1 })
  Object.assign(colour ?? {}, { is_active: false, is_dedicated: true, sort_page_color: true })
  Object.assign(shared ?? {}, { alias: '' })
  Object.assign(store.stores[0] ?? {}, { business_hours_mode: 3 })
}
const held = {
  4: {
    offline: true as const,
    reason: '该打印机已从本机移除或未连接（与系统设置显示一致），请检查打印机与电脑的连接',
    offlineAt: 1,
  },
}
function withoutPrinters({ store }: Cloud) {
  store.printers = []
  store.photo_printers = []
}

const addButton = ({ page }: Stage) => page.locator('main footer:visible button')
const rowButton = (stage: Stage, row: number, button: 'edit' | 'delete') =>
  rows(stage)
    .nth(row)
    .locator('button')
    .nth(button === 'edit' ? 0 : 1)

async function choose(stage: Stage, field: number, option: string) {
  await dialog(stage).locator('.el-select').nth(field).click()
  await stage.page.getByRole('option', { name: option, exact: true }).click()
}
const tick = (stage: Stage, box: string) =>
  dialog(stage).locator('.el-checkbox', { hasText: box }).click()
const answer = ({ page }: Stage, button: string) =>
  page.locator('.el-message-box').getByRole('button', { name: button }).click()
const saveDialog = (stage: Stage) => dialog(stage).getByRole('button', { name: '保存' }).click()

screen('printers', {
  'for documents, in trouble': {
    ...documents,
    cloud: troubles,
    main: { 'get-printer-offline-state': { value: { success: true, data: held } } },
    until: (stage) => rows(stage).nth(2).waitFor(),
  },
  'for photos': {
    ...documents,
    until: async (stage) => {
      await openPhotos(stage)
      await rows(stage).first().waitFor()
    },
  },
  none: {
    ...documents,
    cloud: withoutPrinters,
    until: ({ page }) => page.locator('main .empty:visible').waitFor(),
  },
  'without the cloud': {
    ...documents,
    cloud: (cloud) => cloud.answer('/print/*', { status: 500 }),
    until: ({ page }) => page.locator('main .empty:visible button').waitFor(),
  },
  'the cloud is slow': {
    ...documents,
    cloud: (cloud) => cloud.answer('/print/printer/*', { hang: true }),
    until: ({ page }) => page.locator('main .unread:visible').waitFor(),
  },
  'a new one': {
    ...documents,
    until: async (stage) => {
      await addButton(stage).click()
      await dialog(stage).locator('.el-checkbox').nth(6).waitFor()
    },
  },
  'a colour printer is edited': {
    ...documents,
    until: async (stage) => {
      await rowButton(stage, 1, 'edit').click()
      await dialog(stage).locator('.el-checkbox').nth(9).waitFor()
    },
  },
  'a photo printer is edited': {
    ...documents,
    until: async (stage) => {
      await openPhotos(stage)
      await rowButton(stage, 0, 'edit').click()
      await dialog(stage).locator('.el-checkbox').nth(2).waitFor()
    },
  },
})

test('in a narrow window, the trouble of a printer leaves room for its name', async () => {
  const look = { language: 'en-US', isDark: false, size: { width: 911, height: 800 } } as const
  const main = {
    'get-printer-offline-state': { value: { success: true as const, data: held } },
  }
  const stage = await openScreen({ ...documents, cloud: troubles, main }, look)
  const row = rows(stage).filter({ hasText: 'The printer is offline' })
  const lines = await row.locator('h3').evaluate((name) => Math.round(name.clientHeight / 20))
  expect(lines).toBeLessThan(4)
  await stage.close()
})

test('when the cloud is back, one press brings the printers', async () => {
  const stage = await openScreen({
    ...documents,
    cloud: (cloud) => cloud.answer('/print/*', { status: 500 }),
  })
  const retry = stage.page.locator('main .empty:visible button')
  await retry.waitFor()
  stage.cloud.answer('/print/*')
  await retry.click()
  await rows(stage).nth(2).waitFor()
  await stage.close()
})

test('by keyboard alone, the focus stays with its printer, and goes on to the next when that is deleted', async () => {
  const stage = await openScreen({ ...documents, clock: true })
  const { page } = stage
  const focused = () =>
    page.evaluate(() => document.activeElement?.closest('li')?.textContent ?? '')
  const question = page.locator('.el-message-box')
  await rows(stage).nth(1).getByRole('switch').press('Space')
  await question.waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(focused).toContain('二楼彩色打印机')
  await question.waitFor({ state: 'detached' })
  await rowButton(stage, 1, 'delete').press('Enter')
  await question.waitFor()
  await page.clock.runFor(1000) // time to read
  await page.keyboard.press('Enter')
  await expect.poll(focused).toContain('柜台打印机')
  await stage.close()
})

deed('a printer is switched off', {
  asks: ['/print/printer/set-active'],
  ...documents,
  first: (stage) => rows(stage).nth(2).waitFor(),
  act: async (stage) => {
    await rows(stage).nth(1).locator('.el-switch').click()
    await answer(stage, '是')
  },
  done: (stage) => rows(stage).nth(1).locator('.el-switch:not(.is-checked)').waitFor(),
})

deed('a printer is deleted', {
  asks: ['/print/printer/delete'],
  ...documents,
  first: (stage) => rows(stage).nth(2).waitFor(),
  act: async (stage) => {
    await rowButton(stage, 0, 'delete').click()
    await answer(stage, '删除')
  },
  done: (stage) => rows(stage).nth(2).waitFor({ state: 'detached' }),
})

deed('a document printer is added', {
  asks: ['/print/printer/init-mobile-printer-list', '/print/printer/create'],
  ...documents,
  first: async (stage) => {
    await addButton(stage).click()
    await choose(stage, 0, 'Front Desk Mono')
    await dialog(stage).getByRole('textbox').first().fill('新打印机')
    await tick(stage, 'A4')
  },
  act: saveDialog,
  done: (stage) => rows(stage).nth(3).waitFor(),
})

test('a photo printer is added, with sizes that come with labels', async () => {
  const stage = await openScreen({
    ...documents,
    cloud: ({ store }) => Object.assign(store, { photo_sizes: { 5: '小', 6: '大' } }),
  })
  await openPhotos(stage)
  await addButton(stage).click()
  await choose(stage, 0, 'Front Desk Color')
  await dialog(stage).getByRole('textbox').first().fill('新打印机')
  await choose(stage, 1, '大')
  await tick(stage, '仅冲印')
  await saveDialog(stage)
  await rows(stage).nth(1).waitFor()
  expect(stage.cloud.store.photo_printers[1]).toMatchObject({ photo_size: '6', method: 'cy' })
  expect(stage.cloud.notes).toEqual([])
  await stage.close()
})
