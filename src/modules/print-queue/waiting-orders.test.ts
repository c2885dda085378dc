import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { thisPc } from '../../../sim/pc'
import type { PrinterState } from '../../../sim/printers/fresh'
import { addCommandFault } from '../../../sim/windows/state'
import type { PrintTask } from '../../shared/records/print-task'
import { BusyShop, beginShift, endShift, setUpPrinting } from './test-busy-shop'

/** `WAITING_ORDERS=20 npx vitest run --project main waiting` waits for the paper as long as a shop does. */
const { WAITING_ORDERS } = process.env
/** for each printer */
const ORDERS = Number(WAITING_ORDERS ?? 3)
const SOME_TIME = WAITING_ORDERS ? 240 : 40

beforeAll(setUpPrinting)
beforeEach(beginShift)
afterEach(endShift)

const PRINTERS = [
  { name: 'Tells at once' },
  { name: 'Tells while it prints', tellsWhenIdle: false },
  { name: 'Tells no fault', delays: { fault: null } },
  { name: 'In the network', port: 'IP_192.168.10.31', tellsWhenIdle: false },
  { name: '\\\\COUNTER-PC\\Shared' },
]

const TROUBLES: [PrinterState, seconds: number][] = [
  ['jam', 15],
  ['out of paper', SOME_TIME],
  ['cable pulled', SOME_TIME],
  ['switched off', SOME_TIME],
]
const rows = TROUBLES.flatMap(([state, seconds]) =>
  (['go', 'legacy'] as const).flatMap((source) =>
    (['in one job', 'one by one'] as const).map((way) => [state, way, source, seconds] as const),
  ),
)

test.each(rows)(
  'orders behind one that the printer broke off come out by themselves, once: %s, %s, %s',
  async (state, way, source, seconds) => {
    const shop = new BusyShop(source, PRINTERS)
    await shop.pass(5)
    const orders = await shop.take(ORDERS, way === 'in one job')
    const begun = orders.filter((_, at) => at % ORDERS === 0).map(({ id }) => id)
    await shop.pass(10)
    shop.set(state)
    await shop.pass(2)
    orders.push(...(await shop.take(1, way === 'in one job')))
    await shop.pass(seconds)
    shop.set('ready')
    await shop.pass(180 + 20 * ORDERS)

    const waited = orders.map(({ id }) => id).filter((id) => !begun.includes(id))
    const documents = way === 'in one job' ? waited : waited.flatMap((id) => [id, id])
    const paper = shop.paper().filter((id) => !begun.includes(`${id}`))
    expect(paper.sort()).toEqual(documents.sort())
    const { failed, partial } = shop.store.getRecords()
    expect(begun).toEqual(expect.arrayContaining([...failed, ...partial].map(({ id }) => id)))
    expect(shop.store.queue).toEqual([])
  },
)

test.each(['go', 'legacy'] as const)(
  'an order for an empty tray comes out once there is paper, though Windows has begun to send it: %s',
  async (source) => {
    const shop = new BusyShop(source, PRINTERS)
    shop.set('out of paper')
    await shop.pass(20)
    const orders = await shop.take(2, true)
    await shop.pass(120)
    shop.set('ready')
    await shop.pass(180)
    expect(shop.paper().sort()).toEqual(orders.map(({ id }) => id).sort())
    expect([shop.store.getRecords().failed, shop.store.queue]).toEqual([[], []])
  },
)

test.each([
  ['in one job', true],
  ['one by one', false],
])(
  'orders behind one at which the viewer hangs come out within minutes: %s',
  async (_, isMerged) => {
    const shop = new BusyShop('go', [{ name: 'Laser' }])
    await shop.pass(5)
    const [hanging, ...others] = (await shop.take(3, isMerged)).map(({ id }) => id)
    addCommandFault(thisPc().windows, { command: 'pdf-viewer', args: hanging, hang: true })
    await shop.pass(150)
    expect(new Set(shop.paper())).toEqual(new Set(others))
    await shop.pass(600)
    expect(shop.store.queue).toEqual([])
    expect(shop.store.getRecords().failed).toMatchObject([{ id: hanging }])
  },
)

test('a cancelled order leaves the queue of its printer, but for what has begun', async () => {
  const shop = new BusyShop('go', [{ name: 'Laser' }])
  await shop.pass(5)
  const [begun, cancelled, completed, other] = await shop.take(4, true)
  await shop.pass(10)
  const withdraw = (task?: PrintTask) =>
    shop.store.removeTask(`${task?.id}`, { skipAbandon: true, allowProcessing: true })
  void withdraw(begun)
  void withdraw(cancelled)
  // The store may have done so because it sees it coming.
  void shop.store.archive({ ...(completed as PrintTask), status: 'completed' }, 'success')
  await shop.pass(60)
  expect(shop.paper()).toEqual([begun, completed, other].map((task) => task?.id))
  const { success, failed } = shop.store.getRecords()
  expect([success.length, failed.length]).toEqual([3, 0])
})
