import { spawnSync } from 'node:child_process'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, onTestFinished, TestRunner } from 'vitest'
import { pcEnvironment, removePc, type ShopPc } from '../sim/pc'
import { type StartOptions, Terminal } from '../sim/terminal'

export { orGone, type StartOptions, switchFaults, type Terminal } from '../sim/terminal'

const started = new Set<Terminal>()

/** Starts the built program on a simulated PC. It ends with the test that starts it, or else with the file. */
export function startTerminal(options: StartOptions = {}) {
  const terminal = new Terminal(options)
  started.add(terminal)
  if (TestRunner.getCurrentTest()) onTestFinished(() => terminal.stop())
  return terminal
}

/** The watchdog goes first: it would start the program again. */
export function killProgram(pc: ShopPc) {
  const taskkill = path.join(pc.windows, 'System32/taskkill')
  for (const name of ['watchdog.exe', 'olvane-tavrik.exe'])
    spawnSync(taskkill, ['/f', '/im', name], { env: { ...process.env, ...pcEnvironment(pc) } })
}

/** Opens an address of the page for somebody who had logged in before the page came up. */
export async function openLoggedIn(page: Page, address: string) {
  await page.evaluate((address) => {
    localStorage.setItem('access_token', 'a login')
    // Without a word to the router, which would still lead to the login.
    history.replaceState(null, '', address)
  }, address)
  await page.reload()
}

afterAll(async () => {
  await Promise.all([...started].map((terminal) => terminal.stop()))
  for (const pc of new Set<ShopPc>([...started].map((terminal) => terminal.pc))) removePc(pc)
})
