import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { type Cloud, startCloud } from '../sim/cloud'
import { deploymentFor, hostRulesFor } from '../sim/deployment'
import { createPc, pcEnvironment, type ShopPc } from '../sim/pc'
import { addCommandFault, changeWindowsState } from '../sim/windows/state'
import type { AppBridge } from '../src/preload/app-bridge'
import type {} from '../ui/env'
import { startTerminal, type Terminal } from './program'
import { dataFolder, hasData, readData, writeData } from './state'

let cloud: Cloud
afterAll(() => cloud.stop())

/** What the release platform was told of the updates, one text a receipt. */
const receipts = () =>
  cloud.requests
    .filter(({ path }) => path === '/api/platform/update/report')
    .map(({ body }) => `${body?.status} ${body?.error_message}`.trim())

/** The operator at one running program; the screens for this come later. */
async function operatorAt(terminal: Terminal) {
  await terminal.event('browser')
  const page: Page = await terminal.page('澜舟印坊')
  const ask = <Name extends keyof AppBridge>(name: Name, ...values: unknown[]) =>
    page.evaluate(
      ([name, values]) => {
        const bridge = window.appBridge as unknown as Record<string, (...all: unknown[]) => unknown>
        return bridge[name]?.(...values)
      },
      [name, values] as const,
    )
  return {
    ask,
    /** Completes with the version that runs, once the present release is offered to it. */
    async seesRelease(alreadyDownloaded = false) {
      const manifest = { packages: cloud.store.release?.packages }
      const offer = { hasUpdate: true, alreadyDownloaded, manifest }
      await expect.poll(() => ask('checkForUpdate')).toMatchObject(offer)
      return ask('getAppVersion')
    },
    async installs() {
      const { filePath, version } = (await ask('getColdUpdateInfo')) as Record<string, string>
      return ask('applyColdUpdate', filePath, version)
    },
  }
}

/** The watchdog goes first: it would start the program again. */
function killProgram(pc: ShopPc) {
  const taskkill = path.join(pc.windows, 'System32/taskkill')
  for (const name of ['watchdog.exe', 'olvane-tavrik.exe'])
    spawnSync(taskkill, ['/f', '/im', name], { env: { ...process.env, ...pcEnvironment(pc) } })
}

test('whatever breaks an update, the terminal runs and can be updated', async () => {
  cloud = await startCloud()
  const pc = createPc({ deployment: deploymentFor(cloud.url) })
  const start = () =>
    startTerminal({ pc, clock: true, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  const installers = path.join(dataFolder(pc), 'updateData')
  writeData(pc, { 'of-this-shop.json': { kept: true } })

  let terminal = start()
  let operator = await operatorAt(terminal)
  cloud.offerRelease({ checksum: 'wrong' })
  expect(await operator.seesRelease()).toBe('1.5.6')
  cloud.answer('/uploads/*', { transfer: 'cut', times: 1 })
  await operator.ask('confirmUpdateDownload')
  await expect.poll(receipts).toEqual(['0', '2 aborted'])
  await expect.poll(() => operator.ask('retryUpdateDownload')).toEqual({ success: true })
  await terminal.printed('tried again')
  await terminal.advance(5000)
  await expect.poll(() => receipts().slice(2)).toEqual(['0', '2 安装包校验失败，已重试2次'])

  cloud.offerRelease()
  await operator.seesRelease()
  cloud.answer('/uploads/*', { transfer: 'stalled' })
  await operator.ask('confirmUpdateDownload')
  const sizes = () =>
    fs.readdirSync(installers).map((name) => fs.statSync(path.join(installers, name)).size)
  await expect.poll(sizes).toEqual([2_500_000])
  killProgram(pc)
  await terminal.stop()
  cloud.answer('/uploads/*')

  terminal = start()
  operator = await operatorAt(terminal)
  await operator.seesRelease(true)
  // It is only half of it.
  const damaged = { success: false, error: '安装包校验失败，请重新下载' }
  expect(await operator.installs()).toEqual(damaged)
  await operator.ask('confirmUpdateDownload')
  await expect.poll(() => operator.ask('getUpdateState')).toMatchObject({ state: 'ready-to-apply' })
  addCommandFault(pc.windows, { command: 'installer', args: '/update', exitCode: 3, times: 1 })
  const refused = '安装程序启动后立即退出（退出码 3），安装未开始'
  expect(await operator.installs()).toEqual({ success: false, error: refused })

  addCommandFault(pc.windows, { command: 'installer', args: '/replace', exitCode: 1, times: 1 })
  expect(await operator.installs()).toEqual({ success: true })
  expect(await terminal.exit).toBe(0)
  operator = await operatorAt(terminal)
  expect(await operator.seesRelease(true)).toBe('1.5.6')
  expect(readData(pc, 'exit-flag.json').reason).toBe('update')
  expect(readData(pc, 'of-this-shop.json')).toEqual({ kept: true })

  // Held up, or the program that it starts could be the one that is killed.
  addCommandFault(pc.windows, { command: 'installer', args: '/replace', hang: true })
  void operator.installs().catch(() => {}) // nobody is left to answer
  const commands = () => fs.readFileSync(path.join(pc.log, 'commands.jsonl'), 'utf8')
  const handedOver = commands().split('/replace').length
  await expect.poll(() => commands().split('/replace').length).toBeGreaterThan(handedOver)
  killProgram(pc)
  changeWindowsState(pc.windows, 'faults', () => [])
  operator = await operatorAt(terminal)
  await expect.poll(() => operator.ask('checkForUpdate')).toMatchObject({ hasUpdate: false })
  expect(await operator.ask('getAppVersion')).toBe('1.6.0')
  expect(fs.readdirSync(installers)).toEqual([])
  // The page takes it as the sign that nobody has reinstalled the program by hand.
  await expect.poll(() => hasData(pc, '.cold_update_marker')).toBe(false)
  expect(readData(pc, 'of-this-shop.json')).toEqual({ kept: true })
  await expect.poll(() => receipts().slice(4)).toEqual(['0', '0', `2 ${refused}`, '1'])
})
