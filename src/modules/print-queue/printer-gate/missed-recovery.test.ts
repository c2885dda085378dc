import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../../sim/pc'
import { changeWindowsState } from '../../../../sim/windows/state'
import type { PrinterStatusSource } from '../../../shared/records/app-config'
import { commandsDuring } from '../../windows-common-utils/test-tools'
import { BusyShop, beginShift, endShift, setUpPrinting } from '../test-busy-shop'
import { record } from '../test-queue'

const PRINTERS = [
  { name: 'Laser' },
  { name: 'In the network', port: 'IP_192.168.10.31' },
  { name: '\\\\COUNTER-PC\\Shared' },
]

beforeAll(setUpPrinting)
beforeEach(beginShift)
afterEach(endShift)

const failFor = (seconds: number) => {
  const faults = ['cscript', 'powershell'].map((command) => ({
    command,
    startError: 'EPERM' as const,
  }))
  changeWindowsState(thisPc().windows, 'faults', () => faults)
  setTimeout(() => changeWindowsState(thisPc().windows, 'faults', () => []), seconds * 1000)
}

/** Orders have failed at an empty tray, and the program has started again; its queue has not yet. */
async function startAgain(source: PrinterStatusSource) {
  const before = new BusyShop(source, PRINTERS)
  await before.pass(5)
  before.set('out of paper')
  await before.pass(5)
  const orders = await before.take(3, true)
  await before.pass(10)
  const { failed } = structuredClone(before.store.getRecords())
  expect(failed).toHaveLength(orders.length)
  vi.clearAllTimers()
  const shop = new BusyShop(source, PRINTERS)
  shop.store.syncRecordsData({ failed })
  return { shop, ids: orders.map(({ id }) => id) }
}

test.each<[string, PrinterStatusSource, paper: number, goOn: () => void, within: number]>([
  ['when there is paper by now', 'go', 0, () => {}, 5],
  ['when there is paper by now', 'legacy', 0, () => {}, 5],
  ['when the paper comes a little later', 'go', 40, () => {}, 5],
  ['when the paper comes a little later', 'legacy', 40, () => {}, 5],
  ['when Windows answers a little later', 'legacy', 0, () => failFor(20), 45],
])(
  'what waited for paper prints after a start %s (%s)',
  async (_, source, paper, begin, within) => {
    const { shop, ids } = await startAgain(source)
    if (paper) shop.set('out of paper')
    begin()
    shop.handler.start()
    await shop.pass(paper)
    expect(shop.paper()).toEqual([])
    shop.set('ready')
    await shop.pass(within)
    expect(shop.store.getRecords().failed).toEqual([])
    await shop.pass(90)
    expect(shop.paper().sort()).toEqual(ids.sort())
  },
)

test('what the cloud has said of the orders meanwhile goes first, unless it never answers', async () => {
  const { shop } = await startAgain('go')
  const offlineMessages = { isAnswered: false }
  const left = () => shop.store.getRecords().failed.length
  shop.handler.wsClient = { offlineMessages } as never
  shop.handler.start()
  await shop.pass(20)
  const atFirst = left()
  await shop.pass(50)
  expect([atFirst, left()]).toEqual([9, 0])
})

test('orders of sixty printers that are gone hold up no other, and start few programs', async () => {
  const { shop } = await startAgain('legacy')
  const archivedAt = new Date().toISOString()
  const gone = Array.from({ length: 60 }, (_, at) => ({
    ...record(`gone ${at}`, { targetPrinter: `Nobody's ${at}` }),
    archivedAt,
  }))
  shop.store.syncRecordsData({ failed: [...gone, ...shop.store.getRecords().failed] })
  const first = await commandsDuring(async () => {
    shop.handler.start()
    await shop.pass(5)
    expect(shop.store.getRecords().failed).toHaveLength(gone.length)
  })
  await shop.pass(600)
  const later = await commandsDuring(() => shop.pass(60))
  expect(first.length).toBeLessThan(15)
  expect(later.length).toBeLessThan(5)
})
