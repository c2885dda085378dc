import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { printerNow } from '../../../sim/printers'
import type { InstalledPrinter } from '../../../sim/printers/fresh'
import { listedPrinters } from '../../../sim/printers/print-system.cjs'
import { removePrintJob } from '../../../sim/printers/windows-view.cjs'
import { changeWindowsState } from '../../../sim/windows/state'
import { BusyShop, beginShift, endShift, setUpPrinting } from './test-busy-shop'

const pc = thisPc()
const LASER = 'Laser'
const SILENT = { delays: { fault: null } }

vi.mock('../windows-common-utils/listed-printers', () => ({
  isListed: async (of: string) => listedPrinters(pc.root).some(({ name }) => name === of),
}))

beforeAll(setUpPrinting)
beforeEach(beginShift)
afterEach(endShift)

/** Three orders, the first of nine pages; its tray runs empty in the middle. */
async function runEmpty(printer: Partial<InstalledPrinter>) {
  const shop = new BusyShop('go', [{ name: LASER, ...printer }])
  await shop.pass(5)
  const orders = (await shop.take(3, true)).map(({ id }) => id)
  await shop.pass(8)
  shop.set('out of paper')
  await shop.pass(30)
  const records = () => {
    const { success, failed } = shop.store.getRecords()
    return [success.length, failed.length, shop.store.queue.length]
  }
  return { shop, orders, records }
}

const cancelAll = () => {
  for (const { Id } of printerNow(pc, LASER).jobs) removePrintJob(LASER, Number(Id))
}

test.each<[string, Partial<InstalledPrinter>]>([
  ['tells of it', {}],
  ['is silent', SILENT],
])(
  'a tray that is filled after eight minutes breaks off no order: its driver %s',
  async (_, printer) => {
    const { shop, orders, records } = await runEmpty(printer)
    await shop.pass(8 * 60)
    shop.set('ready')
    await shop.pass(120)
    expect(records()).toEqual([3, 0, 0])
    expect(shop.paper().sort()).toEqual(orders.sort())
  },
)

test.each([
  ['soon', 1],
  ['after an hour', 3600],
])(
  'orders whose jobs somebody deletes in Windows are left to the operator: %s',
  async (_, wait) => {
    const { shop, records } = await runEmpty(SILENT)
    await shop.pass(wait)
    cancelAll()
    await shop.pass(20)
    shop.set('ready')
    await shop.pass(120)
    expect(records()).toEqual(wait > 1800 ? [1, 2, 0] : [0, 3, 0])
  },
)

// Its jobs are gone, or go on where nobody can see them.
test.each<[string, Partial<InstalledPrinter>]>([
  ['counts pages', SILENT],
  ['counts none', { ...SILENT, countsPages: false }],
])(
  'orders that wait at a printer are left to the operator when that is removed and added again: one that %s',
  async (_, printer) => {
    const { shop, records } = await runEmpty(printer)
    shop.set('uninstalled')
    await shop.pass(20)
    changeWindowsState(pc.windows, 'spooler', ({ queues }) => {
      Object.assign(queues[LASER] as object, { jobs: [] })
    })
    shop.set('ready')
    await shop.pass(300)
    expect(records()).toEqual([0, 3, 0])
  },
)
