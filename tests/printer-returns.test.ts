import fs from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Cloud } from '../sim/cloud'
import { readSheets } from '../sim/cloud/order-files/read-sheets'
import type { RequestEntry } from '../sim/cloud/web-server'
import { changePrinter, type PrintedJob, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'
import type { PrinterStatusSource } from '../src/shared/records/app-config'
import type { PrintTask } from '../src/shared/records/print-task'
import type {} from '../ui/env'
import { readData, timesFound } from './state'
import { story } from './story'

const LASER = 'Front Desk Laser'
const NETWORK_PRINTER = '彩色激光 (二楼)'
const OTHER = 'Photo Corner'
const REPORTS = '/order/order-item/update-status'

let shop: Awaited<ReturnType<typeof startShop>>
beforeAll(async () => {
  shop = await startShop({ clock: true })
  const { cloud, pc } = shop
  await cloud.awaitFrame('register_electron_client')
  for (const printer of [LASER, OTHER]) changePrinter(pc, printer, { pageMs: 10 })
  // From its first order on the terminal watches a printer.
  const first = push(LASER)
  await cloud.awaitRequest(REPORTS, ({ body }) => isDone(body, first))
})
afterAll(() => shop.stop())

const recorded = (list: 'success' | 'failed') =>
  readData(shop.pc, 'print-records.json')[list].map((task: PrintTask) => task.order_id)

/** All orders so far, by printer: the paper stays in the trays. */
const sent = new Map<string, number[]>()

function push(printer: string) {
  const { cloud } = shop
  const order = Number(cloud.pushOrder(cloud.linked[0] ?? '', { printer }).order_id)
  sent.set(printer, [...(sent.get(printer) ?? []), order])
  return order
}

const isDone = (report: RequestEntry['body'], order: number) =>
  report.order_id === order && report.status === 'completed'

interface Situation {
  name: string
  printer: string
  /** null: Windows calls it ready all the while */
  gone: 0 | null
  isCloudAway?: boolean
  source?: PrinterStatusSource
}

test.each<Situation>([
  { name: 'on USB', printer: LASER, gone: 0 },
  { name: 'with the cloud away for as long', printer: LASER, gone: 0, isCloudAway: true },
  // Without the watch helper, which would ask the printer itself.
  { name: 'in the network', printer: NETWORK_PRINTER, gone: null, source: 'legacy' },
])('a printer that was off prints its orders when it is back: $name', async (situation) => {
  const { name, printer, gone, isCloudAway, source = 'go' } = situation
  const { cloud, pc, terminal } = shop
  const started = new Date().toISOString()
  const [device = ''] = cloud.linked
  const page = await terminal.page('澜舟印坊')
  await page.evaluate((printer_status_source) => {
    return window.appBridge?.updateAppConfig({ printer_status_source })
  }, source)

  const away = { status: 502, body: 'Bad Gateway' }
  if (isCloudAway) cloud.answer(REPORTS, away)
  const before = timesFound(pc, printer, 'at fault')
  changePrinter(pc, printer, { state: 'switched off', pageMs: 10, delays: { gone } })
  // An order that comes sooner is given to it.
  if (gone === 0)
    await expect.poll(() => timesFound(pc, printer, 'at fault')).toBeGreaterThan(before)
  const orders = [push(printer), push(printer), push(printer)]
  const other = push(OTHER)
  for (const order_id of [...orders, other]) {
    await cloud.awaitFrame('update_order_item_status', ({ frame }) => frame.order_id === order_id)
  }
  if (isCloudAway) {
    cloud.answer('/*', away)
    cloud.cutLink()
    await cloud.awaitRequest(REPORTS, ({ body }) => isDone(body, other))
  }
  try {
    await expect.poll(() => recorded('failed').sort()).toEqual(orders)
    // Nobody is called for what is over at once.
    await terminal.advance(8000)

    for (const path of ['/*', REPORTS]) cloud.answer(path)
    changePrinter(pc, printer, { state: 'ready' })
    // A host that was away counts as that for half a minute.
    if (gone === null) await terminal.advance(30_000)
    await expect.poll(() => recorded('failed')).toEqual([])
    const all = [...orders, other]
    for (const order of all) await expect.poll(() => ordersDoneFor(cloud)).toContain(order)
    for (const order of all) await expect.poll(() => recorded('success')).toContain(order)
    await expect.poll(() => cloud.linked).toEqual([device])
    await expect.poll(() => readData(pc, 'print-queue.json').queue).toEqual([])
    for (const [target, due] of sent) {
      expect(await ordersOn(await paperOf(pc, target))).toEqual(due)
    }
  } finally {
    story(`printer off, ${name}`, pc, cloud, started)
  }
})

test('the shop hears of each printer that was off', async () => {
  const heard = (kind: string) => shop.terminal.events.filter((event) => event.kind === kind)
  const sentences = () => [...new Set(heard('speech').map(({ text }) => text))]
  await expect
    .poll(sentences)
    .toEqual([
      '【前台打印机 Front Desk Laser 有异常，请注意】',
      '【二楼彩色打印机 彩色激光 (二楼) 有异常，请注意】',
    ])
  await expect.poll(() => heard('tone').length).toBe(6 * heard('speech').length)
})

/** Those that the cloud has learnt to be printed. */
const ordersDoneFor = ({ requests }: Cloud) =>
  requests
    .filter(({ body, status }) => body?.status === 'completed' && status === 200)
    .map(({ body }) => body.order_id)

/** One entry for each time that an order came out; file 0 is its pickup code. */
async function ordersOn(paper: PrintedJob[]) {
  const jobs = await Promise.all(paper.map(({ file }) => readSheets(fs.readFileSync(file))))
  const pages = jobs.flat().flatMap((sheet) => sheet.pages)
  return pages
    .filter(({ file, page }) => file > 0 && page === 1)
    .map(({ order }) => Number(order))
    .sort()
}
