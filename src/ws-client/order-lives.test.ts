// First of all: whatever is loaded before it gets the real world.
import '../modules/print-queue/road/test-mocks'

import fs from 'node:fs'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { Frame } from '../../sim/cloud/shop'
import { getDefaultDownloadDir } from '../modules/auto-print/download-dir'
import { isOrder, isOrderNotice } from '../modules/order/order-frames'
import { beginDay, forgetTimers } from '../modules/print-queue/road/test-clock'
import { closePc, setUpPc } from '../modules/print-queue/road/test-program'
import type { MemoryDisk } from '../modules/test-tools/memory-disk'
import { shellState } from '../shell-state'
import type { Manner } from './lives/test-cloud'
import { Life } from './lives/test-life'

/** More of them find rarer faults: `ORDER_LIVES=10000 npx vitest run --project main order-lives` */
const LIVES = Number(process.env.ORDER_LIVES ?? 100)
const FIRST_LIFE = Number(process.env.FIRST_ORDER_LIFE ?? 1)

let disk: MemoryDisk
beforeEach(() => {
  disk = setUpPc()
})
afterEach(() => {
  shellState.autoPrintQueueHandler = null
  closePc()
})

async function live(seed: number, manner?: Manner, longestPrint?: number) {
  const random = beginDay(seed)
  disk.format()
  const faults = await new Life(random, disk, seed * 1000, manner, longestPrint).run()
  disk.endProgram()
  forgetTimers()
  fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })
  return faults
}

/** Lives that have found a fault, and what it was. Their paper was out at once. */
const FOUND = {
  'a cancellation that is told once more after the order has come back': 136,
  'an order that has gone to another terminal': 161,
  'an old reprint whose files come later than those of the new one': 199,
  'a deleted order whose receipt was lost': 662,
  'a start while another program holds what was heard before': 759,
  'an order that comes before the server has told of its cancellation': 872,
  'a receipt that waited for the link while the order was pushed anew': 6922,
  'a receipt that is due while another program holds the queue': 24175,
}

test.each(Object.entries(FOUND))('%s does no harm', async (_fault, life) => {
  expect(await live(life, undefined, 0)).toEqual([])
})

/** The same while paper comes out and the cloud hears of it. */
const FOUND_SINCE: [string, number, Manner?][] = [
  ['an order that comes out after its cancellation', 321],
  ['the deletion of an order that was printed through a cancellation before', 20500],
  ['a reprint of what Windows printed through a stop', 238],
  ['an old failure that is told before the order has come anew', 171],
  ['an old failure that is told while the files of the new order do not come', 5790],
  [
    'a reprint that the server has forgotten for a plain push',
    102548,
    { datesOrders: true, repeatsFirst: true },
  ],
  [
    'a failed reprint that comes anew before a plain push',
    160,
    { hasLongDays: true, datesOrders: true, repeatsFirst: true },
  ],
  ['an intake that goes on after its order was taken back', 261, { hasLongDays: true }],
  ['a reprint of an old order that a stop has interrupted', 2075, { hasLongDays: true }],
  ['a failure behind a reprint that has gone to somebody else', 63783, { hasLongDays: true }],
  ['a broken file of an order that could not be stored at once', 4113, { asksForLogin: true }],
]

test.each(FOUND_SINCE)('%s does no harm', async (_fault, life, manner) => {
  expect(await live(life, manner)).toEqual([])
})

/** So many in one test; the first of each. */
const firstLives = (lives: number, inOneTest: number) =>
  Array.from({ length: Math.ceil(lives / inOneTest) }, (_, test) => FIRST_LIFE + test * inOneTest)

async function liveOn(first: number, lives: number, manner?: Manner) {
  for (let seed = first; seed < first + lives; seed++)
    expect(await live(seed, manner), `life ${seed}`).toEqual([])
}

test.each(firstLives(LIVES, 25))(
  'of all that is said about an order the last thing counts, in the lives from %i on',
  (first) => liveOn(first, 25),
)

const ordersFirst = (messages: Frame[]) => [
  [...messages.filter(isOrder), ...messages.filter((frame) => !isOrder(frame))],
]

describe.each<[string, Manner]>([
  ['tells nothing again that it has told', { tellsOnce: true }],
  ['answers twice', { answers: (messages) => [messages, messages] }],
  ['lists the orders first', { answers: ordersFirst }],
  ['tells at each answer all that it ever said', { forgetsNothing: true }],
  ['does both', { forgetsNothing: true, answers: ordersFirst }],
  [
    'writes numbers as texts',
    { says: (frame) => ({ ...frame, order_id: frame.order_id && String(frame.order_id) }) },
  ],
  ['gives no times', { says: ({ timestamp: _, ...frame }) => frame }],
  [
    'names an order by its number only',
    { says: (frame) => (isOrderNotice(frame) ? { ...frame, order_id: undefined } : frame) },
  ],
  ['gives orders a new time with each sending', { datesOrders: true }],
  [
    'sends an order again as it came first, with a new time',
    { datesOrders: true, repeatsFirst: true },
  ],
  ['sees its terminal print again what has failed', { retriesFailed: true, hasLongDays: true }],
  ['sends a login page in place of files', { asksForLogin: true }],
  ['loses files and goes on for days', { hasLongDays: true }],
  [
    'does so and sends an order again as it came first',
    { hasLongDays: true, datesOrders: true, repeatsFirst: true },
  ],
  [
    'does so and names an order by its number only',
    {
      hasLongDays: true,
      says: (frame) => (isOrderNotice(frame) ? { ...frame, order_id: undefined } : frame),
    },
  ],
  [
    'does so and names an order by its id only',
    {
      hasLongDays: true,
      says: (frame) => (isOrderNotice(frame) ? { ...frame, order_sn: undefined } : frame),
    },
  ],
])('a server that %s', (_, manner) => {
  test.each(firstLives(LIVES, 100))('loses no order in the lives from %i on', (first) =>
    liveOn(first, 100, manner),
  )
})
