import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hostRulesFor } from '../sim/deployment'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'
import { Terminal } from '../sim/terminal'
import { picture } from './pictures'

const LASER = 'Front Desk Laser'
const OTHER = '彩色激光 (二楼)'
const NAME = '澜舟印坊'

let shop: Awaited<ReturnType<typeof startShop>>
beforeAll(async () => {
  shop = await startShop()
  await shop.cloud.awaitFrame('register_electron_client')
})
afterAll(() => shop.stop())

/** The order numbers in one tab of the board. */
async function ordersIn(page: Page, tab: 'received' | 'success' | 'failed') {
  await page.locator(`#tab-${tab}`).click()
  return page.locator('#jobs [data-job] [title^="P20"]').allTextContents()
}

/** Every order on the board, however often it stands there. */
async function ordersOn(page: Page) {
  const received = await ordersIn(page, 'received')
  const success = await ordersIn(page, 'success')
  return [...received, ...success, ...(await ordersIn(page, 'failed'))].sort()
}

test('every order that the terminal holds stands on the board once', async () => {
  const { cloud, pc, terminal } = shop
  changePrinter(pc, LASER, { state: 'door open', delays: { fault: 0 }, pageMs: 10 })
  changePrinter(pc, OTHER, { pageMs: 300 })
  const page = await terminal.page(NAME)
  const [device = ''] = cloud.linked

  const orders = Array.from({ length: 10 }, (_, index) =>
    cloud.pushOrder(device, { printer: index % 2 ? LASER : OTHER }),
  )
  const all = orders.map(({ order_sn }) => order_sn).sort()
  await expect.poll(() => ordersOn(page)).toEqual(all)
  await page.reload()
  await expect.poll(() => ordersOn(page)).toEqual(all)

  await expect.poll(() => ordersIn(page, 'failed')).toHaveLength(5)
  await picture(page, 'board with an open door')
  // A press does nothing while the list has only just moved under it.
  const retried = async () => {
    await page.getByRole('button', { name: '重试' }).first().click()
    return page.getByText('已重新加入队列').count()
  }
  await expect.poll(retried).toBe(1)
  await expect.poll(() => ordersOn(page)).toEqual(all)

  changePrinter(pc, LASER, { state: 'ready' })
  await expect.poll(() => ordersIn(page, 'success')).toHaveLength(10)
  expect(await ordersOn(page)).toEqual(all)
  expect(cloud.notes).toEqual([])
})

test('after a start without internet the orders are there, and the operator lets them print', async () => {
  const { cloud, pc, terminal } = shop
  const page = await terminal.page(NAME)
  await page.getByRole('button', { name: '暂停' }).click()
  await page.getByRole('button', { name: '确定暂停' }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  const [device = ''] = cloud.linked
  const { order_sn } = cloud.pushOrder(device, { printer: LASER })
  await expect.poll(() => ordersIn(page, 'received')).toEqual([order_sn])
  const printed = (await paperOf(pc, LASER)).length
  await terminal.stop()

  cloud.answer('/*', { hang: true })
  const next = new Terminal({ pc, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  try {
    const board = await next.page(NAME)
    await expect.poll(() => ordersIn(board, 'received')).toEqual([order_sn])
    await picture(board, 'board without internet')
    await board.getByRole('button', { name: '恢复' }).click()
    await board.getByText('打印队列已恢复').waitFor()
    expect(await paperOf(pc, LASER, printed + 1)).toHaveLength(printed + 1)
  } finally {
    await next.stop()
  }
})
