import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { hostRulesFor } from '../sim/deployment'
import { startShop } from '../sim/shop'
import { picture } from './pictures'
import { startTerminal } from './program'
import { filesWith } from './state'

const NAME = '澜舟印坊'
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const storeInTitle = (page: Page, name: string) =>
  page.locator('header').getByText(name, { exact: true }).waitFor()

test('a PC joins a store by SMS, moves to another one, and its next start shows that one', async () => {
  const { cloud, pc, terminal, stop } = await startShop()
  const { store } = cloud
  const page = await terminal.page(NAME)
  await storeInTitle(page, '大学路店')
  // What the cloud has let go counts as new, and no wizard stands before its login.
  store.new_devices_join_store = null
  store.terminals = []
  const boundTo = () => store.terminals.map(({ store_id }) => store_id)

  await page.getByRole('navigation').getByRole('button').first().click()
  await page.getByRole('tab', { name: '验证码登录' }).click()
  await page.getByLabel('请输入手机号').fill('13800000000')
  await press(page, '获取验证码')
  const icons = page.getByRole('dialog').locator('[aria-pressed]')
  await icons.first().waitFor()
  for (const icon of store.captchas.at(-1)?.target_icons ?? []) await icons.getByText(icon).click()
  await page.getByText('验证码已发送').waitFor()
  // No number that stands in some file by chance.
  const code = 'Q7XKVZ'
  Object.assign(store.sms_codes.at(-1) ?? {}, { code })
  await page.getByLabel('请输入验证码').fill(code)
  await press(page, '登录')
  await page.getByRole('dialog', { name: '注册本设备' }).getByText('大学路店').waitFor()
  await picture(page, 'a new PC is registered')
  expect(boundTo()).toEqual([])
  await press(page, '确认注册')
  await page.waitForURL(/#\/print$/)
  expect(boundTo()).toEqual([2001])

  await page.evaluate(() => {
    location.hash = '#/login'
  })
  await page.getByRole('tab', { name: '账号登录' }).click()
  await page.getByLabel('请输入账号或手机号').fill('lin_chezhan')
  await page.getByLabel('请输入密码').fill('demo1234')
  await press(page, '登录')
  await page.getByRole('dialog', { name: '换绑门店' }).getByText('车站店').waitFor()
  await picture(page, 'a terminal moves')
  expect(boundTo()).toEqual([2001])
  await press(page, '确认换绑')
  await page.waitForURL(/#\/print$/)
  expect(boundTo()).toEqual([2002])
  await storeInTitle(page, '车站店')

  const kept = await page.evaluate(() => JSON.stringify({ ...localStorage }))
  await terminal.click(NAME, '关闭')
  await terminal.clickTray('退出')
  await terminal.answer('关闭确认', '确定')
  await terminal.ended
  const next = startTerminal({ pc, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  await storeInTitle(await next.page(NAME), '车站店')
  await next.stop()

  for (const secret of [code, 'demo1234']) {
    expect(kept + terminal.output + next.output).not.toContain(secret)
    expect(filesWith(pc.root, secret)).toEqual([])
  }
  expect(cloud.notes).toEqual([])
  await stop()
})
