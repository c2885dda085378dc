import fs from 'node:fs'
import { expect, test } from 'vitest'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import { installPrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'
import { picture } from './pictures'
import { openLoggedIn } from './program'
import { readData } from './state'

const NEW = 'Brand-new Laser'

test('in a shop without printers, the order that waited comes out of the first one that is added', async () => {
  const { cloud, pc, terminal, stop } = await startShop()
  Object.assign(cloud.store, { printers: [], photo_printers: [] })
  const page = await terminal.page('澜舟印坊')
  await page.getByRole('navigation').waitFor()
  cloud.store.sessions.push({ token: 'a login', username: 'demo' })
  await openLoggedIn(page, '#/settings')
  await page.getByText('暂无普通打印机').waitFor()

  await cloud.awaitFrame('register_electron_client')
  const [device = ''] = cloud.linked
  const { order_id } = cloud.pushOrder(device, { printer: NEW })
  const received = await cloud.awaitFrame('update_order_item_status')
  expect(received.frame).toMatchObject({ order_id, status: 'received' })
  const pausedBand = page.getByText('打印队列已暂停')
  await pausedBand.waitFor()

  // The page has been open for long when the operator plugs it in.
  installPrinter(pc, { name: NEW, driver: 'Laser Class Driver', port: 'USB003', pageMs: 10 })
  await page.getByRole('button', { name: '添加普通打印机' }).click()
  const dialog = page.getByRole('dialog', { name: '添加普通打印机' })
  await dialog.getByLabel('打印机', { exact: true }).press('Enter')
  await page.getByRole('option', { name: NEW }).click()
  await dialog.getByLabel('打印机别名 *').fill('前台')
  await dialog.getByText('A4', { exact: true }).click()
  await dialog.getByRole('button', { name: '保存' }).click()
  await picture(page, 'the first printer is added')
  await page.getByRole('button', { name: '是', exact: true }).click()

  const [paper] = await paperOf(pc, NEW)
  const sheets = await readSheets(fs.readFileSync(paper?.file ?? ''))
  expect(sheets.flatMap(({ pages }) => pages).map(({ order }) => order)).toContain(String(order_id))
  await page.getByRole('heading', { name: `前台 (${NEW})` }).waitFor()
  await pausedBand.waitFor({ state: 'detached' })
  await expect.poll(() => readData(pc, 'print-records.json').success).toHaveLength(1)
  expect(cloud.notes).toEqual([])
  await stop()
})
