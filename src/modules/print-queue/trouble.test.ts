// First of all: whatever is loaded before it gets the real world.
import './road/test-mocks'

import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MemoryDisk } from '../test-tools/memory-disk'
import { pick, randomNumbers } from '../test-tools/random-numbers'
import { clearJobs, strikeSpooler } from './road/test-blows'
import { beginDay, forgetTimers, wind } from './road/test-clock'
import { HABITS } from './road/test-printer'
import { closePc, setUpPc, startProgram } from './road/test-program'
import { MINUTE, TestShop } from './road/test-shop'
import { findDelays, findLeft, findUnprinted, ordersBegunOn } from './road/test-trouble'

/** More of them find rarer faults: `TROUBLES=5000 npx vitest run --project main trouble` */
const TROUBLES = Number(process.env.TROUBLES ?? 40)
const FIRST_TROUBLE = Number(process.env.FIRST_TROUBLE ?? 1)

let disk: MemoryDisk
beforeEach(() => {
  disk = setUpPc()
})
afterEach(closePc)

async function openShop(seed: number) {
  const shop = new TestShop(beginDay(seed), seed * 1000, disk)
  disk.format()
  shop.isCalm = true
  const day = {
    shop,
    program: await startProgram(shop, disk),
    /** As somebody does who wonders why nothing prints. */
    async startAgain(isQuit: boolean) {
      shop.ledger.tellAll(isQuit ? 'the program is started again' : 'the power is cut')
      if (isQuit) await day.program.quit()
      await day.program.kill()
      disk.restart()
      day.program = await startProgram(shop, disk)
    },
    async end() {
      const { store } = day.program
      // A printer that nobody looks at prints nothing here.
      const isBusy = () => store.queue.length || shop.printers.some((printer) => printer.isBusy)
      for (let minute = 0; minute < 60 && isBusy(); minute++) await wind(MINUTE)
      await day.program.kill()
      forgetTimers()
    },
  }
  await wind(MINUTE)
  return day
}

/** Nobody clicks. Now and then the printer is in trouble for longer than the five minutes of its watch. */
async function haveTrouble(seed: number) {
  const day = await openShop(seed)
  const { shop } = day
  const { random, printers } = shop
  const luck = randomNumbers(seed + 2 ** 30)
  const startAgain = async () => {
    while (luck() < 0.3) {
      await day.startAgain(luck() < 0.5)
      await wind(luck() ** 2 * 2 * MINUTE)
    }
  }
  if (random() < 0.3) shop.cloudMood = random() < 0.5 ? 'refuses' : 'is silent'
  await shop.take(1 + Math.floor(random() * 20))
  const [printer] = printers
  if (!printer) return []
  printer.habit = pick(random, HABITS)
  await wind(random() * 20_000)
  if (luck() < 0.2 && printer.habit !== 'answers late') {
    // Once it is back, nobody can tell a document that it has forgotten from one that is out.
    void strikeSpooler(shop, 5000)
    await wind(MINUTE)
  } else if (random() < 0.2) clearJobs(shop, printer)
  printer.isReady = false
  const begun = ordersBegunOn(printer, shop.ledger)
  if (random() < 0.5) await shop.take(3)
  const length = (random() < 0.2 ? 30 : random() ** 2 * 4) * MINUTE
  await wind(random() * length)
  while (random() < 0.5) shop.withdraw(day.program, 'cancel_print_order')
  if (random() < 0.2) clearJobs(shop, printer)
  await wind(random() * length)
  await startAgain()
  printer.isReady = true
  await startAgain()
  await wind(10 * MINUTE)
  const { handler, store } = day.program
  const left = findLeft(store.getRecords().failed, shop, begun)
  // What the clock does every two hours.
  void handler.retryAllFailedTasks()
  await wind(5 * MINUTE)
  shop.cloudMood = 'answers'
  await day.end()
  return [...left, ...shop.ledger.faults, ...findUnprinted(shop.ledger, begun)]
}

const AT_ONCE = 20
const groups = Array.from({ length: Math.ceil(TROUBLES / AT_ONCE) }, (_, group) => [
  FIRST_TROUBLE + group * AT_ONCE,
])

test.each(groups)(
  'an order that had not begun when its printer failed prints once it is well, from %i on',
  async (first) => {
    for (let seed = first; seed < first + AT_ONCE; seed++) {
      expect(await haveTrouble(seed), `trouble ${seed}`).toEqual([])
    }
  },
)

test.each([200, 600, 1000])(
  'orders come out by themselves though the print service hangs for minutes, from %i ms after they have come',
  async (delayMs) => {
    const { shop, program, end } = await openShop(1)
    for (let count = 0; count < 3; count++) shop.order()
    shop.push()
    await wind(delayMs)
    for (const printer of shop.printers) printer.fallSilent(3 * MINUTE)
    await wind(2.5 * MINUTE)
    const [order] = program.store.queue
    expect([order?.status, order?.error]).toEqual(['processing', expect.stringContaining('超时')])
    await wind(2.5 * MINUTE)
    await end()
    expect([...shop.ledger.faults, ...findUnprinted(shop.ledger, new Set())]).toEqual([])
  },
)

test.each(['refuses', 'is silent'] as const)(
  'a cloud that %s holds up no order',
  async (cloudMood) => {
    for (let seed = 1; seed <= AT_ONCE / 2; seed++) {
      const { shop, end } = await openShop(seed)
      shop.cloudMood = cloudMood
      await shop.take(10)
      await end()
      expect(findDelays(shop), `trouble ${seed}`).toEqual([])
    }
  },
)
