// First of all: whatever is loaded before it gets the real world.
import './road/test-mocks'

import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { getDefaultDownloadDir } from '../auto-print/download-dir'
import type { Fault, MemoryDisk } from '../test-tools/memory-disk'
import { randomNumbers } from '../test-tools/random-numbers'
import { beginDay, forgetTimers, now, wind } from './road/test-clock'
import { type Evening, spendDays } from './road/test-months'
import { closePc, restartPc, setUpPc, startProgram } from './road/test-program'
import { MINUTE, TestShop } from './road/test-shop'

/** More of them find rarer faults: `ROAD_LIVES=10000 npx vitest run --project main road` */
const LIVES = Number(process.env.ROAD_LIVES ?? 200)
const FIRST_LIFE = Number(process.env.FIRST_ROAD_LIFE ?? 1)
/** Of how many programs another one holds the files for a while. */
const SCANS = Number(process.env.ROAD_SCANS ?? 0.2)

let disk: MemoryDisk
beforeEach(() => {
  disk = setUpPc()
})
afterEach(closePc)

function findHalfFile() {
  for (const [file, { text }] of disk.files) {
    try {
      if (file.endsWith('.json')) JSON.parse(text)
    } catch {
      return path.basename(file)
    }
  }
  return undefined
}

function someFaults(random: () => number) {
  const faults: { at: number; kind: Fault }[] = []
  while (random() < 0.5) {
    faults.push({ at: Math.ceil(random() * 500), kind: random() < 0.7 ? 'fails' : 'is slow' })
  }
  if (random() < 0.5) faults.push({ at: Math.ceil(random() * 500), kind: 'loses power' })
  return faults
}

/** A virus scanner reads the files, while the program starts or later. Tells whether it does so now. */
function someScans(random: () => number) {
  const isBusy = random() < SCANS
  disk.holdUntil(isBusy ? now() + random() * MINUTE : 0)
  if (random() < SCANS) {
    const scan = () => disk.holdUntil(now() + random() * 20_000)
    setTimeout(scan, random() * 5 * MINUTE)
  }
  return isBusy
}

/**
 * One shop from morning to evening: its program ends three times in the middle of its work. A rough one has
 * damaged files, a full disk, a clock that is set and a print service that starts again, too.
 */
async function live(seed: number, isRough = seed % 2 === 0, isMeddled = seed % 3 === 0) {
  const random = beginDay(seed)
  const scanner = randomNumbers(seed + 2 ** 30)
  const shop = new TestShop(random, seed * 1000, isRough ? disk : undefined)
  if (isMeddled) shop.beMeddled()
  const { ledger } = shop
  restartPc(shop)
  disk.format(...someFaults(random))
  for (let run = 0; run < 3; run++) {
    const isBusy = someScans(scanner)
    const program = await startProgram(shop, disk)
    if (!isBusy && !program.isOver()) ledger.compare(program)
    shop.open(program)
    await wind(random() ** 3 * 12 * MINUTE, program.isOver)
    if (random() < 0.3) {
      program.crashPage()
      await wind(random() * 3 * MINUTE, program.isOver)
    }
    if (random() < 0.3) await program.quit()
    const isOutage = !isMeddled || !disk.hasPower || random() < 0.5
    await program.kill({ isTree: !isOutage && random() < 0.3 })
    if (isOutage) {
      restartPc(shop)
      disk.restart(...someFaults(random))
    } else disk.startProgram()
    ledger.tellAll('the program ends')
    const half = findHalfFile()
    if (half) ledger.faults.push(`${half} does not parse`)
  }
  restartPc(shop)
  disk.restart()
  disk.holdUntil(0)
  const program = await startProgram(shop, disk)
  ledger.compare(program)
  await shop.close(program)
  forgetTimers()
  fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })
  return ledger.faults
}

/** Lives that have found a fault, and what it was. */
const FOUND: Record<string, Parameters<typeof live>> = {
  'a queue that is resumed while the program ends': [516, false],
  'a notice to the cloud that the disk refuses at first': [1882, false],
  'an order that is deleted while it prints and the program ends': [21516, false],
  'a print service that starts again while several orders wait in a jam': [6028],
  'a full disk that cannot note what is deleted in a jam': [700238],
  'a job that is through just when Windows is to delete it': [70341],
  'a job that is deleted in Windows while its viewer hangs': [70821],
}

test.each(Object.entries(FOUND))('%s does no harm', async (_fault, life) => {
  expect(await live(...life)).toEqual([])
})

const SHOPS = 25

test.each(
  Array.from({ length: Math.ceil(LIVES / SHOPS) }, (_, index) => FIRST_LIFE + index * SHOPS),
)('no order is lost, and none prints twice unnoticed, in the shops from %i on', async (first) => {
  const end = Math.min(first + SHOPS, FIRST_LIFE + LIVES)
  for (let seed = first; seed < end; seed++) expect(await live(seed), `shop ${seed}`).toEqual([])
})

/** `ROAD_DAYS=90 npx vitest run --project main road` takes some minutes. */
const DAYS = Number(process.env.ROAD_DAYS ?? 0)
/** These have a cap of their own, a few entries for each printer, or go with the records after a day. */
const BOUNDED =
  /notifiedOrdersCache|otherNames|withdrawn|processedMessageIds|Dedup|Stored$|_autoRetryCounts|_alertedPrinters|_gateLogThrottleAt/

if (DAYS) {
  test(`after ${DAYS} days without a restart nothing has piled up`, {
    timeout: DAYS * MINUTE,
  }, async () => {
    const { evenings, faults } = await spendDays(DAYS, FIRST_LIFE, disk)
    const [first, last] = [evenings[0], evenings.at(-1)].map((evening) => ({
      ...evening,
      heap: 0,
      entries: Object.entries(evening?.entries ?? {}).filter(([place]) => !BOUNDED.test(place)),
    }))
    expect(faults).toEqual([])
    expect(last).toEqual(first)
    // In the first week the program still compiles itself, and what has a cap fills up.
    const heapOf = (week: Evening[]) => week.reduce((sum, { heap }) => sum + heap, 0) / week.length
    if (DAYS > 14) {
      expect(heapOf(evenings.slice(-7))).toBeLessThan(heapOf(evenings.slice(7, 14)) * 1.05)
    }
  })
}
