import fs from 'node:fs'
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { thisPc } from '../../../../sim/pc'
import { printerNow } from '../../../../sim/printers'
import { takeOut } from '../../../../sim/printers/print-system.cjs'
import { addCommandFault, changeWindowsState } from '../../../../sim/windows/state'
import type { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import type { SubmitEnd } from '../jobs/submit-end'
import { BusyShop, beginShift, endShift, setUpPrinting } from '../test-busy-shop'
import { HandOvers } from './hand-overs'

const pc = thisPc()
const LASER = 'Laser'

beforeAll(setUpPrinting)
beforeEach(beginShift)
afterEach(endShift)

test.each<[fate: string, exitCode?: number]>([
  ['is spared'],
  ['is ended', 1],
  ['is ended before the program hears of it', 0x40010004],
])(
  'while every viewer may be ended nothing is handed over, and then all comes out whole: the one at work %s',
  async (fate, exitCode) => {
    // Nine pages of the first order, two of the second.
    const shop = new BusyShop('go', [{ name: LASER, spoolMs: 5000, pageMs: 6000 }])
    const { handler, store } = shop
    const told = new Set<string>()
    handler.updateOrderItemStatusViaApi = async (_item, _task, status) => {
      told.add(status)
      return { code: 200 }
    }
    const isCountedOn = () =>
      fs.readFileSync(`${store.getQueueFilePath()}`, 'utf8').includes('"isUnderWay":true')
    const jobs = () => printerNow(pc, LASER).jobs.length
    await shop.pass(5)
    const end = { command: 'pdf-viewer', times: 1, after: 12_000, exitCode }
    if (exitCode) addCommandFault(pc.windows, end)
    await shop.take(2, true)
    await shop.pass(10)
    expect([jobs(), isCountedOn()]).toEqual([1, true])

    const goOn = fate.includes('before') ? undefined : handler._handOvers.stop()
    await shop.pass(25)
    expect([jobs(), isCountedOn()]).toEqual([exitCode ? 0 : 1, false])
    goOn?.()
    for (let second = 0; second < 60 && !isCountedOn(); second++) await shop.pass(1)
    expect(isCountedOn()).toBe(true)
    await shop.pass(300)
    const paper = takeOut(pc.root, LASER).map(({ pagesOut }) => pagesOut)
    expect(paper.slice(-2)).toEqual([9, 2])
    expect([...told]).toEqual(['processing', 'completed'])
    expect(store.getRecords().success).toHaveLength(2)
  },
)

test('an order waits when Windows starts no viewer any more, since the session ends', async () => {
  const shop = new BusyShop('go', [{ name: LASER }])
  await shop.pass(5)
  addCommandFault(pc.windows, { command: 'pdf-viewer', exitCode: 0xc000026b })
  const [order] = await shop.take(1, true)
  await shop.pass(30)
  expect(shop.store.getRecords().failed).toEqual([])
  changeWindowsState(pc.windows, 'faults', () => [])
  await shop.pass(90)
  expect(shop.paper()).toEqual([order?.id])
})

test.each<[SubmitEnd, tries: number]>([
  ['postponed', 2],
  ['refused', 1],
])('what has ended as "%s" when every viewer was ended is tried %i times', async (end, tries) => {
  const handOvers = new HandOvers({} as AutoPrintQueueHandlerV2)
  const ends: SubmitEnd[] = []
  const result = await handOvers.submit(async () => {
    if (!ends.length) handOvers.stop()()
    ends.push(end)
    return { success: false, error: '', end }
  })
  expect([result, ends.length]).toEqual([{ success: false, error: '', end }, tries])
})

test('a viewer of an earlier run of the program counts again when the program lives on', () => {
  const GONE = 2 ** 30
  const notes = [GONE, process.pid, process.pid].map((viewer) => ({
    ...{ document: '', pageCount: 1, ids: [], isWhole: false, items: [], hasCover: false },
    ...{ isUnderWay: true, hasEntered: true, viewer },
  }))
  const queueManager = { queue: [{ id: 't', handedOver: notes }] }
  const handler = { queueManager } as unknown as AutoPrintQueueHandlerV2
  const handOvers = new HandOvers(handler)
  Object.assign(handler, { _handOvers: handOvers })
  const goOn = [handOvers.stop(), handOvers.stop()]
  expect(notes.map(({ isUnderWay }) => isUnderWay)).toEqual([true, false, false])
  Object.assign(notes[2] ?? {}, { viewer: GONE })
  for (const each of goOn) each()
  // Nobody knows whether the last one was ended.
  expect(notes).toMatchObject([
    { isUnderWay: true, hasEntered: true },
    { isUnderWay: true, hasEntered: true },
    { isUnderWay: true, hasEntered: false },
  ])
})
