import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import { hostRulesFor } from '../sim/deployment'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'
import { picture } from './pictures'
import { startTerminal, type Terminal } from './program'
import { dataFolder, filesWith, hasData, readData, writeData } from './state'

const NAME = '澜舟印坊'
const LASER = 'Front Desk Laser'
const OWNER = '13800000000'

let shop: Awaited<ReturnType<typeof startShop>>
beforeAll(async () => {
  shop = await startShop()
  changePrinter(shop.pc, LASER, { pageMs: 10 })
})
afterAll(() => shop.stop())

/** Nothing of these may be left anywhere; none is a text that stands in some file by chance. */
const secrets = ['Neu-Wort-7', 'Q7XKVZ', 'W4JDHB']
const [newPassword = '', resetCode = '', wizardCode = ''] = secrets
/** What programs and pages have said. */
const said: string[] = []

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function pageOf(terminal: Terminal) {
  const page = await terminal.page(NAME)
  page.on('console', (message) => said.push(message.text()))
  return page
}
/** The browser's storage goes with the program, so it is read before. */
async function end(terminal: Terminal, page: Page) {
  said.push(await page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage })))
  await terminal.stop()
  said.push(terminal.output)
}

/** Takes a code by SMS; the simulated cloud has sent another one than it would by itself. */
async function askForCode(page: Page, code: string) {
  const { store } = shop.cloud
  await press(page, '获取验证码')
  const icons = page.getByRole('dialog').locator('[aria-pressed]')
  await icons.first().waitFor()
  for (const icon of store.captchas.at(-1)?.target_icons ?? []) await icons.getByText(icon).click()
  await page.getByText(/^\d+s$/).waitFor()
  Object.assign(store.sms_codes.at(-1) ?? {}, { code })
  await page.getByLabel('请输入验证码').fill(code)
}

test('a forgotten password is replaced by phone, and the new one logs in', async () => {
  const { cloud, terminal } = shop
  const page = await pageOf(terminal)
  await page.getByRole('navigation').getByRole('button').first().click()
  await page.getByRole('link', { name: '忘记密码' }).click()
  await page.getByLabel('请输入澜舟印坊账号绑定手机号').fill('13900000000')
  await askForCode(page, resetCode)
  // His phone has an account in three stores; the terminal's is the first.
  await page.locator('.el-select').getByText('大学路店').waitFor()
  await picture(page, 'a forgotten password')
  await press(page, '验证并重置密码')
  await page.getByLabel('请输入新密码（至少6位）').fill(newPassword)
  secrets.push(...cloud.store.phone_tokens.map(({ token }) => token))
  await page.getByLabel('请再次输入新密码').fill(newPassword)
  await press(page, '提交新密码')
  await press(page, '返回登录')

  const accounts = ({ password }: { password: string }) => password === newPassword
  expect(cloud.store.accounts.filter(accounts).map(({ username }) => username)).toEqual([
    'lin_daxue',
  ])
  await page.getByLabel('请输入账号或手机号').fill('lin_daxue')
  await page.getByLabel('请输入密码').fill(newPassword)
  await press(page, '登录')
  await page.waitForURL(/#\/print$/)
})

/** What a program that has the file open does to all others: it can be neither read nor replaced. */
function hold(file: string) {
  fs.renameSync(file, `${file}.held`)
  fs.mkdirSync(path.join(file, 'held'), { recursive: true })
  return () => {
    fs.rmSync(file, { recursive: true })
    fs.renameSync(`${file}.held`, file)
  }
}

async function startOver(page: Page) {
  await page.getByRole('button', { name: '重新初始化' }).click()
  const confirm = page.getByRole('dialog').getByRole('button').last()
  expect(await confirm.isDisabled()).toBe(true)
  await page.clock.runFor(15_000)
  await confirm.click()
}

/** The owner ties the PC to the store that it had not before. */
async function setUp(page: Page) {
  await press(page, '开始配置')
  await page.getByLabel('请输入商家管理手机号').fill(OWNER)
  await askForCode(page, wizardCode)
  await press(page, '验证账号')
  await press(page, '确认商家')
  await page.getByRole('radio', { name: '车站店' }).click()
  await press(page, '绑定「车站店」')
  await press(page, '确认绑定')
  await press(page, '确认设备')
  await press(page, LASER)
  await press(page, '下一步')
  await page.getByText('A4', { exact: true }).click()
  await press(page, '保存并完成')
  await press(page, '开始使用')
  await page.waitForURL(/#\/print$/)
}

test('a reinstalled terminal that starts over brings no order into its next store', async () => {
  const { cloud, pc, terminal } = shop
  const page = await terminal.page(NAME)
  await press(page, '暂停')
  await press(page, '确定暂停')
  await press(page, '确定')
  const [device = ''] = cloud.linked
  const { order_id: old } = cloud.pushOrder(device, { printer: LASER })
  // Without its receipt the cloud sends the order again, to whatever store has this PC by then.
  await cloud.awaitFrame('update_order_item_status', ({ frame }) => frame.order_id === old)
  const queued = () => readData(pc, 'print-queue.json').queue.map(orderOf)
  expect(queued()).toEqual([old])
  await end(terminal, page)

  writeData(pc, { '.reinstall_marker': '' })
  const next = startTerminal({ pc, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  const choice = await pageOf(next)
  await choice.getByText('青石数码图文').first().waitFor()
  await choice.clock.install()
  const waiting = queued()
  const letGo = hold(path.join(dataFolder(pc), 'print-queue.json'))
  await startOver(choice)
  await choice.locator('.el-message--error').waitFor()
  await picture(choice, 'a wipe that fails')
  expect(hasData(pc, '.reinstall_marker')).toBe(true)
  // The cloud has let the terminal go: there is no way back.
  expect(cloud.store.terminals).toEqual([])
  expect(await choice.getByRole('button', { name: '使用现有配置' }).isDisabled()).toBe(true)

  expect(readData(pc, 'print-queue.json.held').queue.map(orderOf)).toEqual(waiting)
  letGo()
  await startOver(choice)
  await choice.waitForURL(/#\/onboarding$/)
  expect(queued()).toEqual([])
  await setUp(choice)
  // Until the operator has chosen, the old store's order may print.
  const earlier = (await paperOf(pc, LASER, 0)).length
  const { order_id } = cloud.pushOrder(device, { printer: LASER })
  const paper = (await paperOf(pc, LASER, earlier + 1)).at(earlier)
  const sheets = await readSheets(fs.readFileSync(paper?.file ?? ''))
  const printed = sheets.flatMap(({ pages }) => pages).map(({ order }) => Number(order))
  expect([...new Set(printed)]).toEqual([order_id])
  await expect.poll(queued).toEqual([])
  const { success, partial, failed } = readData(pc, 'print-records.json')
  expect([...success, ...partial, ...failed].map(orderOf)).toEqual([order_id])
  expect(await paperOf(pc, LASER)).toHaveLength(earlier + 1)
  expect(cloud.notes).toEqual([])
  await end(next, choice)

  for (const secret of secrets) {
    expect(said.join('\n')).not.toContain(secret)
    expect(filesWith(pc.root, secret)).toEqual([])
  }
})

const orderOf = ({ order_id }: { order_id: number }) => order_id
