import fs from 'node:fs'
import { PDFiumLibrary } from '@hyzyla/pdfium'
import { expect, test } from 'vitest'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'

const LASER = 'Front Desk Laser'
const PHOTOS = 'Photo Corner'

/** How many corners of the first page are as white as paper. */
async function whiteCorners(pdf: Uint8Array) {
  const document = await (await PDFiumLibrary.init()).loadDocument(pdf)
  const { data, width, height } = await document.getPage(0).render({ render: 'bitmap' })
  document.destroy()
  const [right, bottom] = [width - 5, height - 5]
  const corners = [5 * width + 5, 5 * width + right, bottom * width + 5, bottom * width + right]
  return corners.filter((at) => Math.min(...data.subarray(4 * at, 4 * at + 3)) > 250).length
}

test('a picture that only a browser reads comes out whole, and one that would take gigabytes fails', async () => {
  const { cloud, pc, stop } = await startShop()
  for (const printer of [LASER, PHOTOS]) changePrinter(pc, printer, { pageMs: 10 })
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
  expect(await whiteCorners(fs.readFileSync(paper?.file ?? ''))).toBe(4)
  const [cover, odd, usual] = await readSheets(fs.readFileSync(paper?.file ?? ''))
  expect(cover?.pages).toMatchObject([{ file: 0 }])
  // Both as wide as the sheet, and in its middle.
  const place = { x: 0, y: expect.closeTo(620, -1), turned: 0 }
  expect(odd?.pages).toMatchObject([{ ...place, file: 1 }])
  expect(usual?.pages).toMatchObject([{ ...place, file: 3 }])

  // A photo covers its paper.
  cloud.pushOrder(device, { printer: PHOTOS, files: [{ file: 'bmp-named-jpg', photo: 6 }] })
  const [photo] = await paperOf(pc, PHOTOS)
  expect(await whiteCorners(fs.readFileSync(photo?.file ?? ''))).toBe(0)
  expect(cloud.notes).toEqual([])
  await stop()
})
