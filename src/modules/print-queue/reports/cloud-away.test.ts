// First of all: whatever is loaded before it gets the real world.
import '../road/test-mocks'

import fs from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { getDefaultDownloadDir } from '../../auto-print/download-dir'
import type { MemoryDisk } from '../../test-tools/memory-disk'
import { beginDay, forgetTimers, wind } from '../road/test-clock'
import { allOf } from '../road/test-ledger'
import type { CloudMood } from '../road/test-pc'
import { closePc, setUpPc, startProgram } from '../road/test-program'
import { MINUTE, TestShop } from '../road/test-shop'

const HOUR = 60 * MINUTE

let disk: MemoryDisk
beforeEach(() => {
  disk = setUpPc()
})
afterEach(closePc)

/** A shop whose cloud keeps what it was told of each item. */
async function openShop(seed: number, cloudMood: CloudMood) {
  const shop = new TestShop(beginDay(seed), seed * 1000, disk)
  const heard = new Map<string, unknown[]>()
  const { ledger } = shop
  const hearOfItem = ledger.hearOfItem.bind(ledger)
  ledger.hearOfItem = (name, status) => {
    heard.set(name, [...(heard.get(name) ?? []), status])
    hearOfItem(name, status)
  }
  disk.format()
  Object.assign(shop, { isCalm: true, cloudMood })
  const program = await startProgram(shop, disk)
  await wind(MINUTE)
  return { shop, program, heard }
}

type Shop = Awaited<ReturnType<typeof openShop>>

/** What the cloud should have heard last of every item that has ended, and what it has. */
function compare({ shop, heard }: Shop, { store }: Shop['program']) {
  const ends = new Map<string, unknown>()
  // What waits again has no end yet.
  const records = allOf(store).filter(({ id }) => !store.getTask(id))
  for (const { items = [] } of records) {
    for (const { order_item_id, status } of items) ends.set(String(order_item_id), status)
  }
  for (const { parts } of shop.ledger.orders.values()) {
    for (const [name, { papers }] of parts) {
      if (papers && !name.endsWith('cover')) ends.set(name, 'completed')
    }
  }
  const final = [...ends].filter(([, end]) => end === 'completed' || end === 'failed')
  const known = final.map(([name]) => [name, heard.get(name)?.at(-1)])
  return { expected: Object.fromEntries(final), known: Object.fromEntries(known) }
}

test.each(
  (['refuses', 'is silent'] as const).flatMap((mood) =>
    (['goes on', 'quits', 'is killed'] as const).map((end) => [mood, end] as const),
  ),
)('what a cloud that %s misses it hears later, when the program %s', async (mood, end) => {
  const open = await openShop(1, mood)
  const { shop, heard } = open
  let { program } = open
  await shop.take(10)
  for (const printer of shop.printers) printer.isReady = false
  await wind(4000)
  for (const printer of shop.printers) printer.isReady = true
  await wind(10 * MINUTE)
  void program.handler.clearRecords('success')
  await shop.take(3)
  await wind(3 * MINUTE)
  expect(heard.size).toBe(0)

  if (end !== 'goes on') {
    if (end === 'quits') await program.quit()
    await program.kill()
    disk.restart()
    program = await startProgram(shop, disk)
  }
  // Nothing prints, and still the cloud hears of what has been printed.
  program.handler.pauseQueue()
  for (const printer of shop.printers) printer.isReady = false
  // Over the weekend.
  await wind(60 * HOUR)
  shop.cloudMood = 'answers'
  await wind(6 * MINUTE)
  const { expected, known } = compare(open, program)
  expect(Object.keys(expected).length).toBeGreaterThan(15)
  expect(new Set(Object.values(expected))).toEqual(new Set(['completed', 'failed']))
  expect(known).toEqual(expected)
  expect(Math.max(...[...heard.values()].map((reports) => reports.length))).toBe(1)
  expect(shop.ledger.faults).toEqual([])
  await program.kill()
  forgetTimers()
})

test('an order that the cloud sends again after the weekend does not print again', async () => {
  const { shop, program } = await openShop(2, 'refuses')
  await shop.take(10)
  await wind(10 * MINUTE)
  void program.handler.clearRecords('success')
  await wind(60 * HOUR)
  await program.kill()
  disk.restart()

  const printed = shop.handOvers.length
  const next = await startProgram(shop, disk)
  // At every archiving old records are dropped.
  await shop.take(1)
  await wind(MINUTE)
  for (const order of shop.ledger.orders.values()) {
    const names = [...order.parts.keys()].filter((name) => !name.endsWith('cover'))
    Object.assign(order, { isConfirmed: false, unconfirmed: new Set(names) })
  }
  shop.push()
  await wind(10 * MINUTE)
  expect(printed).toBeGreaterThan(10)
  expect(shop.handOvers.length - printed).toBeLessThan(3)
  expect([...shop.ledger.orders.values()].filter(({ isConfirmed }) => !isConfirmed)).toEqual([])
  expect(shop.ledger.faults).toEqual([])
  await next.kill()
  forgetTimers()
})

test('orders whose files have vanished hold up no start, and the cloud hears of them', async () => {
  const open = await openShop(3, 'is silent')
  const { shop, heard, program } = open
  program.handler.pauseQueue()
  await shop.take(4)
  const lost = program.store.queue.flatMap(({ items = [] }) =>
    items.map((item) => `${item.order_item_id}`),
  )
  await program.kill()
  disk.restart()
  fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })

  const next = await startProgram(shop, disk)
  await wind(3000)
  expect([next.handler.isPaused, next.store.queue]).toEqual([false, []])
  await shop.take(2)
  expect(shop.handOvers).not.toEqual([])
  shop.cloudMood = 'answers'
  await wind(5 * MINUTE)
  expect(lost.length).toBeGreaterThan(5)
  expect(lost.map((name) => heard.get(name))).toEqual(lost.map(() => ['failed']))
  await next.kill()
  forgetTimers()
})
