import { vi } from 'vitest'
import { randomNumbers } from '../../test-tools/random-numbers'

// The real one, also after the test has taken over the clock.
const { setImmediate: afterAllElse } = globalThis

/** Everything that follows from the last timer happens, while the fake clock stands still. */
export async function breathe() {
  do await new Promise((resolve) => afterAllElse(resolve))
  while (process.getActiveResourcesInfo().includes('Immediate'))
}

/** Winds the clock on, from timer to timer. Nothing real may be waited for meanwhile. */
export async function wind(ms: number, isOver = () => false) {
  let isDone = false
  setTimeout(() => {
    isDone = true
  }, ms)
  await breathe()
  while (!isDone && !isOver()) {
    vi.advanceTimersToNextTimer()
    await breathe()
  }
}

/** It is eight. */
export const MORNING = Date.parse('2026-03-01T08:00:00Z')

/** As the end of a program does; the time itself goes on. */
export function forgetTimers() {
  const now = Date.now()
  // Clearing winds the clock back to its start, and `performance.now()` would jump by the difference.
  vi.setSystemTime(MORNING)
  vi.clearAllTimers()
  vi.setSystemTime(now)
}

/** Whole milliseconds, which no rounding makes another day of. */
export const now = () => Math.round(performance.now())

let cloudClock = 0
/** Whatever somebody does to the clock of the PC. */
export const cloudTime = (later = 0) =>
  new Date(cloudClock + performance.now() + later).toISOString()

/** The same seed gives the same day, whatever came before it. */
export function beginDay(seed: number) {
  vi.setSystemTime(MORNING)
  cloudClock = Date.now() - performance.now()
  vi.stubGlobal('Math', Object.create(Math, { random: { value: randomNumbers(-seed) } }))
  return randomNumbers(seed)
}
