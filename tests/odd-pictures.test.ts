import fs from 'node:fs'
import { expect, test } from 'vitest'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'

const LASER = 'Front Desk Laser'

test('a picture that only a browser reads comes out whole, and one that would take gigabytes fails', async () => {
  const { cloud, pc, stop } = await startShop()
  changePrinter(pc, LASER, { pageMs: 10 })
  await cloud.awaitFrame('register_electron_client')
  const [device = ''] = cloud.linked
  cloud.pushOrder(device, {
    printer: LASER,
    files: [{ file: 'bmp-named-jpg' }, { file: 'webp-for-gigabytes' }, { file: 'png' }],
  })

  const { body } = await cloud.awaitRequest(
    '/order/order-item/update-status',
    ({ body }) => body?.status === 'failed',
  )
  expect(body?.error_message).toBe('图片无法打印：16383 × 16383 像素过大')
  const [paper] = await paperOf(pc, LASER)
  const [cover, odd, usual] = await readSheets(fs.readFileSync(paper?.file ?? ''))
  expect(cover?.pages).toMatchObject([{ file: 0 }])
  // Both as wide as the sheet, and in its middle.
  const place = { x: 0, y: expect.closeTo(620, -1), turned: 0 }
  expect(odd?.pages).toMatchObject([{ ...place, file: 1 }])
  expect(usual?.pages).toMatchObject([{ ...place, file: 3 }])
  expect(cloud.notes).toEqual([])
  await stop()
})
