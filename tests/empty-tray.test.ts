import { expect, test } from 'vitest'
import { hostRulesFor } from '../sim/deployment'
import { changePrinter, paperOf, printerNow } from '../sim/printers'
import { startShop } from '../sim/shop'
import type { PrintTask } from '../src/shared/records/print-task'
import { startTerminal } from './program'
import { readData } from './state'

const NAME = '澜舟印坊'
/** Its driver tells nobody that the tray is empty. */
const PRINTER = 'Photo Corner'
const MINUTE = 60_000

test('orders for an empty tray are printed when their paper is out, also after a night without the program', async () => {
  const { cloud, pc, terminal, stop } = await startShop({ clock: true })
  const completed = () =>
    cloud.requests.flatMap(({ body }) => (body?.status === 'completed' ? [body.order_id] : []))
  const queue = (): PrintTask[] => readData(pc, 'print-queue.json').queue
  const waiting = () => queue().length
  await cloud.awaitFrame('register_electron_client')
  changePrinter(pc, PRINTER, { state: 'out of paper' })
  const [device = ''] = cloud.linked
  const orders = [1, 2, 3].map(() => cloud.pushOrder(device, { printer: PRINTER }).order_id)
  await expect.poll(() => printerNow(pc, PRINTER).jobs.length).toBe(3)
  // On the terminal's clock a viewer that is still at work would take ten minutes now.
  const isHandedOver = ({ handedOver = [] }: PrintTask) => handedOver.some(({ isWhole }) => isWhole)
  await expect.poll(() => queue().filter(isHandedOver).length).toBe(3)
  await terminal.advance(10 * MINUTE)
  expect([completed(), waiting()]).toEqual([[], 3])

  const page = await terminal.page(NAME)
  await page.evaluate(() => window.appBridge?.updateAppConfig({ minimize_to_tray: false }))
  await terminal.click(NAME, '关闭')
  await terminal.answer('关闭确认', '确定')
  await terminal.ended

  const next = startTerminal({ pc, clock: true, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  await cloud.awaitFrame('register_electron_client')
  await next.advance(10 * MINUTE)
  expect([completed(), waiting()]).toEqual([[], 3])

  changePrinter(pc, PRINTER, { state: 'ready', pageMs: 10 })
  expect(await paperOf(pc, PRINTER, 3)).toHaveLength(3)
  await expect.poll(() => completed().sort()).toEqual(orders)
  await expect.poll(waiting).toBe(0)
  await next.stop()
  await stop()
})
