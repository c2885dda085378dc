import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getDefaultDownloadDir } from '../auto-print/download-dir'
import type { Fault, MemoryDisk } from '../test-tools/memory-disk'
import { beginDay, forgetTimers, wind } from './road/test-clock'
import { spendDays } from './road/test-months'
import { setUpPc, startProgram } from './road/test-program'
import { MINUTE, TestShop } from './road/test-shop'

/** More of them find rarer faults: `ROAD_LIVES=10000 npx vitest run --project main road` */
const LIVES = Number(process.env.ROAD_LIVES ?? 200)
const FIRST_LIFE = Number(process.env.FIRST_ROAD_LIFE ?? 1)

let disk: MemoryDisk
beforeEach(() => {
  disk = setUpPc()
})
afterEach(() => {
  vi.clearAllTimers()
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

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

/** One shop from morning to evening: its program ends three times in the middle of its work. */
async function live(seed: number) {
  const random = beginDay(seed)
  const shop = new TestShop(random, seed * 1000)
  const { ledger } = shop
  disk.format(...someFaults(random))
  for (let run = 0; run < 3; run++) {
    const program = await startProgram(shop, disk)
    if (!program.isOver()) ledger.compare(program)
    shop.open(program)
    await wind(random() ** 3 * 20 * MINUTE, program.isOver)
    if (random() < 0.3) {
      program.crashPage()
      await wind(random() * 5 * MINUTE, program.isOver)
    }
    if (random() < 0.3) await program.quit()
    await program.kill()
    disk.restart(...someFaults(random))
    ledger.tellAll('the program ends')
    if (findHalfFile()) ledger.faults.push(`${findHalfFile()} does not parse`)
  }
  disk.restart()
  const program = await startProgram(shop, disk)
  ledger.compare(program)
  await shop.close(program)
  forgetTimers()
  fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })
  return ledger.faults
}

test.each(Array.from({ length: Math.ceil(LIVES / 100) }, (_, index) => FIRST_LIFE + index * 100))(
  'no order is lost, and none prints twice unnoticed, in a hundred shops from %i on',
  async (first) => {
    for (let seed = first; seed < first + Math.min(100, LIVES); seed++) {
      expect(await live(seed), `shop ${seed}`).toEqual([])
    }
  },
)

/** `ROAD_DAYS=90 npx vitest run --project main road` takes some minutes. */
const DAYS = Number(process.env.ROAD_DAYS ?? 0)
/** These have a cap of their own, or go with the records after a day. */
const BOUNDED =
  /notifiedOrdersCache|processedMessageIds|Dedup|Stored$|_autoRetryCounts|_alertedPrinters/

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
    expect(evenings.at(-1)?.heap).toBeLessThan((evenings[0]?.heap ?? 0) * 1.05)
  })
}
