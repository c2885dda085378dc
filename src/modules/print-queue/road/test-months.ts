import fs from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { app } from 'electron'
import { vi } from 'vitest'
import { shellState } from '../../../shell-state'
import { getDefaultDownloadDir } from '../../auto-print/download-dir'
import type { MemoryDisk } from '../../test-tools/memory-disk'
import { beginDay, wind } from './test-clock'
import { allOf, keyOf } from './test-ledger'
import { startProgram } from './test-program'
import { MINUTE, type Program, TestShop } from './test-shop'

const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const ORDERS_A_DAY = 300

/** What a program that has done its work holds on to. */
export interface Evening {
  timers: number
  listeners: number
  /** by where they are: the sizes of maps and sets */
  entries: Record<string, number>
  /** in megabytes */
  heap: number
}

/** The program runs for so many days without an end. Gives its evenings, and what went wrong. */
export async function spendDays(days: number, seed: number, disk: MemoryDisk) {
  disk.format()
  const shop = new TestShop(beginDay(seed), 0)
  const program = await startProgram(shop, disk)
  const evenings: Evening[] = []
  for (let day = 0; day < days; day++) {
    const closing = Date.now() + 12 * HOUR
    shop.open(program, () => Date.now() >= closing, (12 * HOUR) / ORDERS_A_DAY)
    await wind(12 * HOUR)
    await shop.close(program)
    await wind(HOUR)
    const known = new Set(allOf(program.store).map(keyOf))
    shop.ledger.forget(({ key, orderedAt }) => Date.now() - orderedAt > DAY && !known.has(key))
    fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })
    evenings.push(look(program))
    await wind(closing + 12 * HOUR - Date.now())
  }
  return { evenings, faults: shop.ledger.faults }
}

function look({ handler, store, outbox }: Program): Evening {
  vi.clearAllMocks()
  const { terminalSocketClient, printerHealthChecker } = shellState
  const entries: Evening['entries'] = {}
  countEntries({ handler, store, outbox, terminalSocketClient, printerHealthChecker }, '', entries)
  const listeners = [process, app].flatMap((emitter) =>
    emitter.eventNames().map((name) => emitter.listenerCount(name as never)),
  )
  collectGarbage()
  return {
    timers: vi.getTimerCount(),
    listeners: listeners.reduce((sum, count) => sum + count, 0),
    entries,
    heap: process.memoryUsage().heapUsed / 2 ** 20,
  }
}

function countEntries(
  object: object,
  place: string,
  entries: Evening['entries'],
  seen = new Set<unknown>(),
) {
  for (const [name, value] of Object.entries(object)) {
    if (typeof value !== 'object' || value === null || seen.has(value)) continue
    seen.add(value)
    const here = `${place}.${name}`
    if (value instanceof Map || value instanceof Set) entries[here] = value.size
    else if (!Array.isArray(value)) countEntries(value, here, entries, seen)
  }
}

function collectGarbage() {
  setFlagsFromString('--expose-gc')
  const collect: () => void = runInNewContext('gc')
  collect()
  collect()
}
