/*
 * Plays the health check of a silent helper on a faked clock, minute by minute, and compares the
 * scenes logged in each. The helper is a mock that is heard when a test calls `report`, while the
 * counting, the pauses and the change of source are the client's own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appConfig } from '../settings/config'
import { followScenes, watchByHand } from './test-watch'

const MINUTE = 60_000
let scenes: ReturnType<typeof followScenes>
let { watch, helper, report } = watchByHand()

beforeEach(() => {
  vi.useFakeTimers()
  scenes = followScenes()
  appConfig.printer_status_source = 'go'
  ;({ watch, helper, report } = watchByHand())
  // Starts the interval of the minute check, so the clock has to be faked by now. The check passes
  // over a client that watches nothing, hence the printer in the next step.
  watch.start()
  watch.watch(['Front Desk Laser'])
})
afterEach(() => {
  watch.stop()
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

/** What is told in each of the coming minutes in which something is. */
function scenesOf(minutes: number) {
  const told: [minute: number, ...scenes: unknown[]][] = []
  for (let minute = 1; minute <= minutes; minute++) {
    vi.advanceTimersByTime(MINUTE)
    const names = scenes.take().map(({ scene }) => scene)
    if (names.length) told.push([minute, ...names])
  }
  return told
}

// Silence is noted at minute 1, so the steps fall due at 11, 21 and 31. A restart ends 1200 ms
// after it began, which is in the following minute. `end` is called for two restarts and for the
// switch.
test('a helper that has fallen silent is started anew twice, and then done without', () => {
  expect(scenesOf(40)).toEqual([
    [1, 'source_unusable_start'],
    [11, 'source_selfheal_restart'],
    [12, 'helper_restarted'],
    [21, 'source_selfheal_restart'],
    [22, 'helper_restarted'],
    [31, 'source_selfheal_exhausted', 'source_switch'],
  ])
  expect(helper.end).toHaveBeenCalledTimes(3)
  expect([appConfig.printer_status_source, watch.proc, vi.getTimerCount()]).toEqual([
    'legacy',
    null,
    0,
  ])
})

test('who insists on the helper keeps it', () => {
  vi.stubEnv('PRINTER_STATUS_SOURCE', 'go')
  expect(scenesOf(42).slice(-2)).toEqual([
    [31, 'source_selfheal_exhausted'],
    [41, 'source_selfheal_exhausted'],
  ])
  expect(watch.proc).not.toBeNull()
})

test('one word of one printer is enough, and the count begins anew', () => {
  watch.watch(['A', 'B'])
  scenesOf(15)
  // Heard at minute 15, B is exactly 30 minutes old at the last check of the next run and still
  // counts; one check later it is stale.
  report('B', { state: 'unknown' })
  expect(scenesOf(30)).toEqual([[1, 'source_recovered']])
  expect(scenesOf(15)).toEqual([
    [1, 'source_unusable_start'],
    [11, 'source_selfheal_restart'],
    [12, 'helper_restarted'],
  ])
  expect(watch._selfHealCount).toBe(1)
})

test('the end of the program also ends a restart under way', () => {
  scenesOf(11)
  watch.stop()
  vi.advanceTimersByTime(MINUTE)
  expect([watch.proc, vi.getTimerCount()]).toEqual([null, 0])
})
