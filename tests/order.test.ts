import fs from 'node:fs'
import { expect, test } from 'vitest'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'
import { readData } from './state'

const LASER = 'Front Desk Laser'

test('an order that a customer sends comes out of the printer, and the cloud learns of it', async () => {
  const { cloud, pc, stop } = await startShop({ env: { SIM_COMMANDS: 'processes' } })
  changePrinter(pc, LASER, { pageMs: 10 })
  await cloud.awaitFrame('register_electron_client')
  const [device = ''] = cloud.linked
  const { order_id } = cloud.pushOrder(device, { printer: LASER, pages: 3, copies: 2 })

  const received = await cloud.awaitFrame('update_order_item_status')
  expect(received.frame).toMatchObject({ order_id, status: 'received' })
  const [paper] = await paperOf(pc, LASER)
  // The pickup code, then the document twice.
  expect(await readSheets(fs.readFileSync(paper?.file ?? ''))).toHaveLength(7)

  const reported = (status: string) =>
    cloud.awaitRequest('/order/order-item/update-status', ({ body }) => body?.status === status)
  expect((await reported('completed')).body).toMatchObject({ order_id, error_message: null })
  await expect.poll(() => readData(pc, 'print-records.json').success).toHaveLength(1)
  await expect.poll(() => readData(pc, 'print-queue.json').queue).toEqual([])
  expect(cloud.notes).toEqual([])
  await stop()
})
