import { expect, onTestFinished, test } from 'vitest'
import { startPageServer } from '../scripts/page-server.mjs'
import { startCloud } from '../sim/cloud'
import { deploymentFor, hostRulesFor } from '../sim/deployment'
import { createPc } from '../sim/pc'
import { startTerminal } from './program'

test('in a development run somebody logs in at the page of the development server', async () => {
  const cloud = await startCloud()
  const server = await startPageServer(cloud.url)
  onTestFinished(async () => {
    await server.close()
    await cloud.stop()
  })
  const terminal = startTerminal({
    packaged: false,
    pc: createPc({ deployment: deploymentFor(cloud.url) }),
    env: { SIM_HOSTS: hostRulesFor(cloud.url), PAGE_SERVER: server.address },
  })
  const page = await terminal.page('澜舟印坊')
  await page.getByRole('navigation').getByRole('button').first().click()
  await page.getByRole('tab', { name: '账号登录' }).click()
  await page.getByLabel('请输入账号或手机号').fill('demo')
  await page.getByLabel('请输入密码').fill('demo1234')
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.waitForURL(/#\/print$/)
  expect(cloud.store.sessions).toContainEqual(expect.objectContaining({ username: 'demo' }))
})
