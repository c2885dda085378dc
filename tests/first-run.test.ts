import fs from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Cloud } from '../sim/cloud'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import type { ShopPc } from '../sim/pc'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'
import { picture } from './pictures'
import { filesWith } from './state'

const LASER = 'Front Desk Laser'
const NEWCOMER = '13811112222'
/** of the simulated cloud's merchants: one company, whose second store has no printer yet */
const OWNER = '13800000000'

/** A new PC, of which the cloud has never heard. */
async function newTerminal(prepare: (cloud: Cloud) => void = () => {}) {
  const shop = await startShop()
  const { cloud, pc, terminal } = shop
  cloud.store.new_devices_join_store = null
  cloud.store.opening_rules.takes = 1000
  prepare(cloud)
  changePrinter(pc, LASER, { pageMs: 10 })
  const page = await terminal.page('澜舟印坊')
  const lines: string[] = []
  page.on('console', (message) => lines.push(message.text()))
  return { ...shop, page, lines }
}

type Press = (page: Page, name: string) => Promise<void>
const press: Press = (page, name) => page.getByRole('button', { name, exact: true }).click()
const pressTwice: Press = (page, name) => page.getByRole('button', { name, exact: true }).dblclick()

/** Proves by captcha and code that the phone is his. */
async function verifyPhone(page: Page, cloud: Cloud, phone: string, press: Press) {
  await press(page, '开始配置')
  await page.getByLabel('请输入商家管理手机号').fill(phone)
  await press(page, '获取验证码')
  const icons = page.getByRole('dialog').locator('[aria-pressed]')
  await icons.first().waitFor()
  for (const icon of cloud.store.captchas.at(-1)?.target_icons ?? []) {
    await icons.getByText(icon).click()
  }
  await page.getByText(/^\d+s$/).waitFor()
  await page.getByLabel('请输入验证码').fill(cloud.store.sms_codes.at(-1)?.code ?? '')
  await press(page, '验证账号')
}

/** He has no company yet: the wizard registers him, and opens his first store. */
async function openFirstStore(page: Page, press: Press) {
  await press(page, '立即注册并开店')
  await page.getByLabel('请输入商家名称').fill('梧桐图文')
  await page.getByPlaceholder('请输入门店名称').fill('梧桐路店')
  await press(page, '立即开店')
  await press(page, '继续设置')
  await press(page, '注册设备')
}

async function addPrinter(page: Page, press: Press) {
  await press(page, LASER)
  await press(page, '下一步')
  await page.getByText('A4', { exact: true }).click()
  await press(page, '保存并完成')
  await page.getByText('配置完成').waitFor()
  await picture(page, 'the wizard is done')
  await press(page, '开始使用')
  await page.waitForURL(/#\/print$/)
}

/** The next order of a customer lies in the printer's tray. */
async function printsOrders(cloud: Cloud, pc: ShopPc) {
  const [{ device_unique_id = '' } = {}] = cloud.store.terminals
  const { order_id } = cloud.pushOrder(device_unique_id, { printer: LASER })
  const [paper] = await paperOf(pc, LASER)
  const sheets = await readSheets(fs.readFileSync(paper?.file ?? ''))
  expect(sheets.flatMap(({ pages }) => pages).map(({ order }) => order)).toContain(String(order_id))
}

test.concurrent('a new merchant registers, opens a store, and prints the first order', async () => {
  const password = '903175'
  const { cloud, pc, page, lines, terminal, stop } = await newTerminal(({ store }) => {
    store.opening_rules.password = password
  })
  await verifyPhone(page, cloud, NEWCOMER, press)
  await openFirstStore(page, press)
  await addPrinter(page, press)
  await printsOrders(cloud, pc)

  expect(cloud.requests.map(({ path }) => path)).toContain('/activity/coupon/qvd-open-store')
  expect(cloud.notes).toEqual([])
  expect(terminal.output + lines.join()).not.toContain(password)
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain(password)
  expect(filesWith(pc.root, password)).toEqual([])
  await stop()
})

test.concurrent('a known merchant ties a new PC to the store that he has, and it prints', async () => {
  const { cloud, pc, page, stop } = await newTerminal()
  await verifyPhone(page, cloud, OWNER, press)
  await press(page, '确认商家')
  await page.getByRole('radio', { name: '车站店' }).click()
  await press(page, '绑定「车站店」')
  await press(page, '确认绑定')
  await press(page, '确认设备')
  await addPrinter(page, press)
  await printsOrders(cloud, pc)

  const [terminal] = cloud.store.terminals
  const store = cloud.store.stores.find(({ store_id }) => store_id === terminal?.store_id)
  expect(store?.store_name).toBe('车站店')
  expect(cloud.notes).toEqual([])
  await stop()
})

test.concurrent('an impatient newcomer with a slow cloud ends with one of each', async () => {
  const { cloud, page, stop } = await newTerminal((cloud) => cloud.answer('/*', { delay: 500 }))
  const before = { ...cloud.store, stores: [...cloud.store.stores] }
  const [companies, printers] = [before.companies.length, before.printers.length]
  await verifyPhone(page, cloud, NEWCOMER, pressTwice)
  await openFirstStore(page, pressTwice)
  await addPrinter(page, pressTwice)

  const { store } = cloud
  expect(store.companies).toHaveLength(companies + 1)
  expect(store.stores).toHaveLength(before.stores.length + 1)
  expect(store.terminals).toHaveLength(1)
  expect(store.printers).toHaveLength(printers + 1)
  expect(store.phones.filter(({ phone }) => phone === NEWCOMER)).toHaveLength(1)
  expect(cloud.notes).toEqual([])
  await stop()
})

test.concurrent('one press opens one store, also when the cloud’s answer is lost', async () => {
  const { cloud, page, stop } = await newTerminal(({ store }) => {
    store.opening_rules.agent = ''
  })
  const path = '/auth/tenant/open-store'
  await verifyPhone(page, cloud, NEWCOMER, press)
  await press(page, '立即注册并开店')
  await page.getByLabel('请输入商家名称').fill('梧桐图文')
  await page.getByPlaceholder('请输入门店名称').fill('梧桐路店')
  cloud.answer(path, { transfer: 'lost' })
  await press(page, '立即开店')
  await page.getByText('网络错误，请检查网络连接').waitFor()
  expect(cloud.requests.filter((request) => request.path === path)).toHaveLength(1)
  await stop()
})
