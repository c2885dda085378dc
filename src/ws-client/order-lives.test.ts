// First of all: whatever is loaded before it gets the real world.
import '../modules/print-queue/road/test-mocks'

import fs from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getDefaultDownloadDir } from '../modules/auto-print/download-dir'
import { beginDay, forgetTimers } from '../modules/print-queue/road/test-clock'
import { setUpPc } from '../modules/print-queue/road/test-program'
import type { MemoryDisk } from '../modules/test-tools/memory-disk'
import { shellState } from '../shell-state'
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
  vi.clearAllTimers()
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

async function live(seed: number) {
  const random = beginDay(seed)
  disk.format()
  const faults = await new Life(random, disk, seed * 1000).run()
  disk.endProgram()
  forgetTimers()
  fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })
  return faults
}

const LIVES_A_TEST = 25

test.each(
  Array.from(
    { length: Math.ceil(LIVES / LIVES_A_TEST) },
    (_, index) => FIRST_LIFE + index * LIVES_A_TEST,
  ),
)(
  'of all that is said about an order the last thing counts, in the lives from %i on',
  async (first) => {
    const end = Math.min(first + LIVES_A_TEST, FIRST_LIFE + LIVES)
    for (let seed = first; seed < end; seed++) expect(await live(seed), `life ${seed}`).toEqual([])
  },
)
