import fs from 'node:fs/promises'
import { vi } from 'vitest'

// The real one, also after a test has taken over the clock.
const { setImmediate } = globalThis

/** Work of the system below: files, connections, look-ups, and what follows from them at once. */
const REAL_WORK = /Req|Connect|Immediate/
const isBusy = () =>
  wholeFiles > 0 || process.getActiveResourcesInfo().some((name) => REAL_WORK.test(name))

/** How many files are being read or written whole, which Node 26 no longer counts as resources. */
let wholeFiles = 0
for (const name of ['readFile', 'writeFile', 'appendFile'] as const) {
  const work = fs[name] as (...args: unknown[]) => Promise<unknown>
  const counted = async (...args: unknown[]) => {
    wholeFiles++
    try {
      return await work(...args)
    } finally {
      wholeFiles--
    }
  }
  Object.assign(fs, { [name]: counted })
}

/** Waits for real work in the background, which the fake clock must not overtake. */
export async function untilIdle() {
  do await new Promise(setImmediate)
  while (isBusy())
}

/**
 * Winds the fake clock on until some work has ended, from timer to timer, and only while nothing real is
 * under way. So the work takes as long by that clock as it would in the shop, however slow this machine is.
 */
export async function windUntilDone<T>(work: Promise<T>): Promise<T> {
  let isOver = false
  const end = () => {
    isOver = true
  }
  work.then(end, end)
  while (true) {
    do await new Promise(setImmediate)
    while (!isOver && isBusy())
    if (isOver) return work
    await vi.advanceTimersToNextTimerAsync()
  }
}
