/*
 * Plays short scripts of events against a circuit breaker on fake time and compares, step by step,
 * the answer and the notices that each step caused. The table covers the way from closed through
 * open to half-open and back, with the exact edges of its time windows. The last two tests look at
 * printers without a record and at the language of the notices.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { loadCatalogues, setLanguage } from '../../../shared/message-lookup'
import { BREAKER_FALLBACK } from './breaker-texts'
import { CircuitBreaker } from './circuit-breaker'

const SECOND = 1000
/**
 * The breaker itself does not read `healthCheckInterval`; here the step `scan` stands for the
 * owner's regular call.
 */
const config = {
  consecutiveFailThreshold: 3,
  circuitOpenDuration: 60 * SECOND,
  halfOpenMaxAttempts: 1,
  halfOpenRetryWindow: 15 * SECOND,
  successThreshold: 2,
  healthCheckInterval: 30 * SECOND,
}
const P = 'Front Desk Laser'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  // The language is shared by the whole module, so the change made in the last test must not leak
  // into others, which expect Chinese texts.
  setLanguage('zh-CN')
  vi.useRealTimers()
})

/** Plays "what @second" one after the other: what each one answered, and the notices that it caused. */
function play(...steps: string[]) {
  const notices: string[] = []
  const breaker = new CircuitBreaker(config, (_printer, status, text) =>
    notices.push(`${status}: ${text}`),
  )
  const actions: Record<string, () => unknown> = {
    fails: () => breaker.recordFailure(P, 'printer_related'),
    'bad file': () => breaker.recordFailure(P, 'order_related'),
    prints: () => breaker.recordSuccess(P),
    'send?': () => breaker.canSend(P).reason,
    'blocked?': () => breaker.isBlocking(P)?.remaining_sec ?? 'no',
    // Turns an expired breaker half-open without handing out a trial, so the first `send?` after
    // it is still allowed.
    scan: () => breaker.recoverExpired(),
    reset: () => breaker.reset(P),
  }
  const start = Date.now()
  return steps.map((step) => {
    const [action = '', second] = step.split(' @')
    // Seconds count from the start of the script, not from the step before, and a step without a
    // time happens at the same moment as its predecessor.
    if (second) vi.setSystemTime(start + Number(second) * SECOND)
    const answer = actions[action]?.()
    // `splice` empties the list, so a notice is credited to the step that caused it. A step with
    // neither answer nor notice gives an empty string.
    return [answer, ...notices.splice(0)].filter((part) => part !== undefined).join(', ')
  })
}

const OPEN = 'circuit_open: 打印机连续失败3次，已暂停打印任务'
/**
 * A failure in the half-open state opens the breaker at once, whatever the count, and so its text
 * names no number.
 */
const AGAIN = 'circuit_open: 打印机异常，已暂停打印任务'
const TRYING = 'half_open: 打印机已恢复，正在尝试重新打印'
const WELL = 'recovered: 打印机已恢复正常'
const opened = ['fails', 'fails', 'fails']

test.each([
  [
    'three failures in a row stop a printer; a bad file neither counts nor interrupts, a print does',
    ['fails', 'fails', 'prints', 'fails', 'bad file', 'fails', 'send?', 'fails', 'send?'],
    ['', '', '', '', '', '', 'normal', OPEN, 'circuit_open'],
  ],
  [
    'for a minute; asking whether it is stopped changes nothing, asking to send does',
    [...opened, 'blocked?', 'blocked? @59.001', 'blocked? @60', 'blocked?', 'send?'],
    ['', '', OPEN, '60', '1', 'no', 'no', `half_open, ${TRYING}`],
  ],
  [
    'then one order at a time, a new one after 15 s when nobody tells how the last one ended',
    [...opened, 'scan @59', 'scan @60', 'send?', 'send? @70', 'send? @75', 'scan @200'],
    ['', '', OPEN, '', TRYING, 'half_open', 'half_open_limit', 'half_open', ''],
  ],
  [
    'two prints end it, also with a failure between them',
    [...opened, 'send? @60', 'prints', 'fails', 'send? @119', 'send? @120', 'prints', 'send?'],
    [
      ...['', '', OPEN, `half_open, ${TRYING}`, '', AGAIN, 'circuit_open'],
      ...[`half_open, ${TRYING}`, WELL, 'normal'],
    ],
  ],
  [
    'a late failure begins the minute anew, a late print does not end it',
    [...opened, 'fails @50', 'prints', 'blocked? @100'],
    ['', '', OPEN, OPEN.replace('3', '4'), '', '10'],
  ],
  [
    'a recovered printer starts from nothing',
    [...opened, 'reset', 'send?', 'fails', 'fails', 'send?'],
    ['', '', OPEN, '', 'normal', '', '', 'normal'],
  ],
  [
    'a clock that was set back stops no printer for longer',
    [...opened, 'blocked? @-3600', 'send?'],
    ['', '', OPEN, 'no', `half_open, ${TRYING}`],
  ],
])('%s', (_name, steps, expected) => {
  // Remaining seconds are rounded up: at 59.001 s there are 0.999 s left, told as 1, while at 60 s
  // the rest is over.
  expect(play(...steps)).toEqual(expected)
})

test('a printer that never printed needs no record to be free', () => {
  const breaker = new CircuitBreaker(config)
  expect(breaker.isBlocking(P)).toBeNull()
  breaker.reset(P)
  // Asking and resetting only look a printer up; a record is created when it is first sent to or a
  // result is recorded.
  expect(breaker.healthTracker.size).toBe(0)
})

test("notices speak the operator's language, and Chinese when the catalogue is silent", () => {
  setLanguage('en-US')
  // The third step is the failure that opens the breaker, so its text carries the count.
  const notice = play(...opened)[2]
  expect(notice).toContain(
    loadCatalogues()['en-US'].main.breaker.pausedCount.replace('{count}', '3'),
  )
  // The fallback must match the Chinese catalogue key for key, so a text changed in one has to be
  // changed in the other.
  expect(BREAKER_FALLBACK).toEqual(loadCatalogues()['zh-CN'].main.breaker)
})
