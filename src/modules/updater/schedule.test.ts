/*
 * Checks when the checker looks for a release, on a fake clock but with real requests to a
 * simulated cloud. Each finished check stores its pace and arms the interval anew, so pauses moves
 * the clock to the next timer, notes the distance and waits for the check before it goes on.
 * Timers are counted to show that a start leaves no old ones behind and a stop leaves none at all.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../../sim/cloud'
import { silence } from '../test-tools/silence'
import { disk, newChecker } from './test-tools'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

let cloud: Cloud
beforeEach(async () => {
  silence()
  disk.clear()
  cloud = await startCloud()
  // Only these are faked. Other means of scheduling, such as setImmediate, stay real, so that
  // requests can proceed while the clock stands still.
  vi.useFakeTimers({
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  })
})
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  expect(cloud.notes).toEqual([])
  await cloud.stop()
})

/** How long it takes until each of the next checks. */
async function pauses(count: number, checked: () => Promise<void>) {
  const found: number[] = []
  while (found.length < count) {
    const before = Date.now()
    await vi.advanceTimersToNextTimerAsync()
    // Measured before the check is awaited: the next interval counts from the end of this check.
    found.push(Date.now() - before)
    await checked()
  }
  return found
}

test('the first check comes soon; the fewer releases there are, the rarer the next ones', async () => {
  const { checker, checked } = newChecker(cloud)
  await checker.start()
  expect(await pauses(2, checked)).toEqual([5000, 2 * HOUR])
  cloud.answer('/api/platform/update/check', { status: 500, body: '<html>', times: 1 })
  // The failed check counts like one without a release: the third in a row leads from 4 to 12
  // hours, where the pace stays.
  expect(await pauses(3, checked)).toEqual([4 * HOUR, 12 * HOUR, 12 * HOUR])
  cloud.offerRelease()
  // The release is found only after the 12 hours already armed; then the count returns to 0 and
  // the pace to half an hour.
  expect(await pauses(3, checked)).toEqual([12 * HOUR, HOUR / 2, HOUR / 2])
  expect(cloud.requests).toHaveLength(8)
})

test('the pace outlasts a restart, the early first check does, too', async () => {
  const { checker, checked } = newChecker(cloud)
  await checker.start()
  await pauses(3, checked)
  checker.stop()
  expect(vi.getTimerCount()).toBe(0)

  const next = newChecker(cloud)
  await next.checker.start()
  expect(next.checker).toMatchObject({ _consecutiveNoUpdates: 3, checkInterval: 12 * HOUR })
  expect(await pauses(2, next.checked)).toEqual([5000, 12 * HOUR])
})

// An unknown interval falls back to half an hour but keeps its count of 2. A missing count
// discards the interval, too, whereas -1 or 1.5 only resets the count to 0.
test.each<[string, unknown, number, number]>([
  ['no state', undefined, 0, HOUR / 2],
  ['half a state', '{"consecutiveNo', 0, HOUR / 2],
  ['another interval', { consecutiveNoUpdates: 2, interval: 5000 }, 2, HOUR / 2],
  ['no count', { interval: 2 * HOUR }, 0, HOUR / 2],
  ['a count below zero', { consecutiveNoUpdates: -1, interval: 2 * HOUR }, 0, 2 * HOUR],
  ['a broken count', { consecutiveNoUpdates: 1.5, interval: 2 * HOUR }, 0, 2 * HOUR],
])('%s sets the pace to known steps only', async (_, state, count, interval) => {
  if (state !== undefined) disk.write('update-check-state', state)
  const { checker } = newChecker(cloud)
  await checker.start()
  expect(checker).toMatchObject({ _consecutiveNoUpdates: count, checkInterval: interval })
})

test('a second start begins anew; after a stop nothing arms a timer', async () => {
  const { checker, checked } = newChecker(cloud)
  await checker.check(false)
  expect(vi.getTimerCount()).toBe(0)

  await checker.start()
  await vi.advanceTimersByTimeAsync(4000)
  await checker.start()
  // The interval and the first check, one of each: the second start has cleared the pair of the
  // first. The wait is again 5000 ms, not the 1000 that were left.
  expect(vi.getTimerCount()).toBe(2)
  expect(await pauses(1, checked)).toEqual([5000])

  const check = checker.check()
  checker.stop()
  await check
  expect(vi.getTimerCount()).toBe(0)
  expect(cloud.requests).toHaveLength(3)
})
