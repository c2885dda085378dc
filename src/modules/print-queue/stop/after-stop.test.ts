// First of all: whatever is loaded before it gets the real world.
import '../road/test-mocks'

import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MemoryDisk } from '../../test-tools/memory-disk'
import { pick, randomNumbers } from '../../test-tools/random-numbers'
import { beginDay, forgetTimers, wind } from '../road/test-clock'
import { COVER } from '../road/test-ledger'
import { HABITS } from '../road/test-printer'
import { closePc, setUpPc, startProgram } from '../road/test-program'
import { MINUTE, TestShop } from '../road/test-shop'
import { ENDS, KINDS, type Life, live } from './test-stopped-order'

/** More of them find rarer faults: `STOPS=500 npx vitest run --project main after-stop` */
const STOPS = Number(process.env.STOPS ?? 10)

/** Where the list comes half a minute late, the program has not seen what it should have written down. */
const PROMPT = HABITS.filter((habit) => habit !== 'answers late')

let disk: MemoryDisk
beforeEach(() => {
  disk = setUpPc()
})
afterEach(closePc)

/** What the viewers are handing over just now. */
const underWay = ({ printers }: TestShop) => printers.flatMap(({ half }) => half)

/** A rush of orders, and the program ends in the middle of it. Gives what lies in the tray too often. */
async function stop(seed: number, { isQuit = false, isJammed = false }) {
  const shop = new TestShop(beginDay(seed), seed * 1000, disk)
  const { random, ledger, printers } = shop
  disk.format()
  shop.isCalm = true
  const first = await startProgram(shop, disk)
  await wind(MINUTE)
  for (let rush = 0; rush < 6; rush++) shop.order()
  shop.push()
  await wind(3000 + random() * 20_000)
  for (const printer of printers) printer.isReady = !isJammed
  const half = underWay(shop)
  // The program needs a moment to see that one is whole, and to write it down.
  await wind(200)
  half.push(...underWay(shop))
  if (isQuit) await first.quit()
  await first.kill()
  disk.restart()
  ledger.tellAll('the program ends')
  await wind(random() * 40_000)
  const second = await startProgram(shop, disk)
  await wind(random() * MINUTE)
  for (const printer of printers) printer.isReady = true
  for (let minute = 0; minute < 30 && second.store.queue.length; minute++) await wind(MINUTE)
  await wind(MINUTE)
  await second.kill()
  forgetTimers()
  const tooMany = [...ledger.orders.values()].flatMap(({ parts, copies, story }) =>
    [...parts]
      .filter(([name, { papers }]) => papers > (name.endsWith(COVER) ? 1 : copies))
      .filter(([name]) => !half.includes(name))
      .map(([name]) => `${story.join('\n')}\n${name} is there twice`),
  )
  return [...ledger.faults, ...tooMany, ...second.store.queue]
}

test.each([{}, { isJammed: true }, { isQuit: true }, { isQuit: true, isJammed: true }])(
  'what Windows has whole when the program ends comes out once: %j',
  async (how) => {
    for (let seed = 1; seed <= STOPS; seed++) expect(await stop(seed, how), `${seed}`).toEqual([])
  },
)

test.each(ENDS)('no order is lost or doubled, whenever the program ends: %s', async (end) => {
  const random = randomNumbers(ENDS.indexOf(end))
  for (let count = 0; count < STOPS * 4; count++) {
    const life: Life = {
      kind: pick(random, Object.keys(KINDS) as Life['kind'][]),
      ends: random() < 0.7 ? [end] : [end, pick(random, ENDS)],
      after: Math.ceil(random() * 200),
      isWanted: random() < 0.5,
      isJammed: random() < 0.5,
      pause: pick(random, [1000, 10_000, 60_000]),
      rest: pick(random, [20_000, 15 * MINUTE]),
      habit: pick(random, PROMPT),
      wait: random() < 0.2 ? random() * 3 * MINUTE : 0,
      late: random() < 0.2 ? random() ** 2 * 5 * 60 * MINUTE : 0,
    }
    expect(await live(life, disk), JSON.stringify(life)).toEqual([])
  }
})
