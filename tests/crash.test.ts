import { expect, onTestFinished, test } from 'vitest'
import { hostRulesFor } from '../sim/deployment'
import { followDesktopLog } from '../sim/desktop/log-follower'
import { createPc } from '../sim/pc'
import { changePrinter, paperOf, printerNow, VIEWER } from '../sim/printers'
import { startShop } from '../sim/shop'
import { addCommandFault, readWindowsState } from '../sim/windows/state'
import { picture } from './pictures'
import { killProgram, startTerminal } from './program'
import { hasData, readData, writeData } from './state'

const NAME = '澜舟印坊'

test('after a crash in the tray the next start stays there', async () => {
  const pc = createPc()
  writeData(pc, { 'hide-on-startup': '1', 'exit-flag.json': { reason: 'crash' } })
  const terminal = startTerminal({ pc })
  await picture(await terminal.page('tray'), 'hidden start')
  expect(terminal.events.some(({ event }) => event === 'window-show')).toBe(false)

  await terminal.clickTray()
  await terminal.event('window-show')
  await expect.poll(() => hasData(pc, 'hide-on-startup')).toBe(false)
})

/** A shop whose program the watchdog has started again by the end of the test. */
async function shopWithWatchdog() {
  const shop = await startShop()
  onTestFinished(async () => {
    killProgram(shop.pc)
    await shop.stop()
  })
  await shop.cloud.awaitFrame('register_electron_client')
  await shop.terminal.printed('[Watchdog] started')
  return shop
}

/** A PC on which two orders were being printed when the power went. */
function interruptedPc() {
  const pc = createPc()
  const task = (id: string, order_no: string) => ({
    id,
    order_no,
    order_id: id,
    status: 'processing',
  })
  writeData(pc, { 'print-queue.json': { queue: [task('1', 'A1001<b>'), task('2', 'A1002')] } })
  return pc
}

test('tasks that were printing at a crash are the operator’s decision', async () => {
  const pc = interruptedPc()
  const terminal = startTerminal({ pc })
  // At once: the question answers itself after fifteen seconds.
  await terminal.click('异常任务提示', '删除任务')
  await expect.poll(() => readData(pc, 'print-queue.json').queue).toEqual([])
  const notices = (): { order_id: string }[] => readData(pc, 'abandon-pending.json')
  // Each failed send turns them round.
  await expect
    .poll(() =>
      notices()
        .map(({ order_id }) => order_id)
        .sort(),
    )
    .toEqual(['1', '2'])
})

test('the question about them comes again after a crash of the page, and after one of the program', async () => {
  const pc = interruptedPc()
  const terminal = startTerminal({ pc })
  const page = await terminal.page(NAME)
  const question = { modal: true, partition: 'recovery-dialog' }
  await terminal.event('window-created', question)
  await terminal.crash(page)
  await terminal.event('window-created', question)
  await terminal.stop()
  const dialog = await startTerminal({ pc }).page('异常任务提示')
  expect(await dialog.locator('body').textContent()).toContain('A1001<b>、A1002')
  // On a slow machine its countdown may be quicker.
  await picture(dialog, 'recovery dialog').catch(() => {})
})

test('the watchdog starts a killed program again', async () => {
  const terminal = startTerminal()
  const { pid } = await terminal.event('start')
  await terminal.printed('[Watchdog] started')
  const painted = new Promise((resolve) => {
    const log = followDesktopLog(terminal.pc, ({ event }) => {
      if (event !== 'window-painted') return
      log.close()
      resolve(event)
    })
  })
  process.kill(Number(pid), 'SIGKILL')
  await painted
})

test('what Windows has whole when the program is killed comes out once, and nobody is asked', async () => {
  const { cloud, pc, terminal } = await shopWithWatchdog()
  const printer = 'Front Desk Laser'
  changePrinter(pc, printer, { pageMs: 1000 })
  cloud.pushOrder(cloud.linked[0] ?? '', { printer, pages: 2 })
  await expect
    .poll(() => readData(pc, 'print-queue.json').queue[0]?.handedOver?.[0]?.isWhole)
    .toBe(true)
  process.kill(Number((await terminal.event('start')).pid), 'SIGKILL')
  await expect.poll(() => readData(pc, 'print-records.json').success).toHaveLength(1)
  expect(await paperOf(pc, printer)).toHaveLength(1)
  expect(terminal.events.filter(({ partition }) => partition === 'recovery-dialog')).toEqual([])
})

test('what is on its way to Windows when the program is killed gets there without it', async () => {
  const { cloud, pc, terminal } = await shopWithWatchdog()
  const printer = 'Front Desk Laser'
  changePrinter(pc, printer, { pageMs: 500, spoolMs: 150 })
  cloud.pushOrder(cloud.linked[0] ?? '', { printer, pages: 12 })
  await expect.poll(() => printerNow(pc, printer).jobs[0]?.TotalPages ?? 0).toBeGreaterThan(2)
  process.kill(Number((await terminal.event('start')).pid), 'SIGKILL')
  await expect.poll(() => readData(pc, 'print-records.json').success).toHaveLength(1)
  // The pickup code goes first.
  expect(await paperOf(pc, printer)).toMatchObject([{ pagesOut: 13 }])
})

test('a viewer that still waits for its printer when the program is killed prints nothing beside the next try', async () => {
  const { cloud, pc, terminal } = await shopWithWatchdog()
  const printer = 'Front Desk Laser'
  changePrinter(pc, printer, { pageMs: 10 })
  addCommandFault(pc.windows, { command: 'pdf-viewer', hang: true, times: 1 })
  cloud.pushOrder(cloud.linked[0] ?? '', { printer, pages: 2 })
  const viewers = () =>
    readWindowsState(pc.windows, 'processes').filter(({ name }) => VIEWER.endsWith(name))
  await expect.poll(viewers).toHaveLength(1)
  await expect
    .poll(() => readData(pc, 'print-queue.json').queue[0]?.handedOver?.[0]?.viewer)
    .toBe(viewers()[0]?.pid)
  killProgram(pc)
  await terminal.ended
  expect(viewers()).toHaveLength(1)

  const next = startTerminal({ pc, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  await next.click('异常任务提示', '跳过不处理')
  await expect.poll(() => readData(pc, 'print-records.json').success).toHaveLength(1)
  expect(viewers()).toEqual([])
  expect(await paperOf(pc, printer)).toHaveLength(1)
})

test('a crashed page is rebuilt five times, the sixth ends the program', async () => {
  const terminal = startTerminal()
  for (let crash = 1; crash <= 6; crash++) {
    const page = await terminal.page(NAME)
    await page.waitForURL(/#\/onboarding$/)
    if (crash === 2) await picture(page, 'page rebuilt')
    await terminal.crash(page)
    await terminal.event('page-gone')
  }
  expect(await terminal.exit).toBe(1)
  expect(readData(terminal.pc, 'exit-flag.json').reason).toBe('crash_limit')
})
