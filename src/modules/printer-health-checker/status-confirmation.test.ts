import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { silence } from '../test-tools/silence'
import { PrinterHealthChecker } from '.'
import type { ProbeStatus } from './types'

const MINUTE = 60_000
let checker: PrinterHealthChecker
let log: ReturnType<typeof silence>
beforeEach(() => {
  vi.useFakeTimers({ now: 1_700_000_000_000 })
  log = silence()
  checker = new PrinterHealthChecker()
})
afterEach(() => void vi.useRealTimers())

/** Takes a verdict in after so many minutes, and gives the answer's status and type. */
function take(status: ProbeStatus, { type = 'any', after = 0, name = 'Laser' } = {}) {
  vi.advanceTimersByTime(after * MINUTE)
  const verdict = { status, details: { type, message: 'as found', readings: 1 } }
  const { details, ...answer } = checker._applyStatusConfirmation(name, verdict)
  expect(details.readings).toBe(1)
  return `${answer.status} ${details.type}`
}

const SAMPLING = 'pending_normal pending_confirm_sampling'
const EXPIRED = 'pending_normal pending_confirm_window_expired'
const confirmed = (status: string) => `${status} confirmed_after_multi_probe`

test('a state counts when it was seen twice within the window, also with others in between', () => {
  expect([take('normal'), take('error'), take('normal', { name: ' LASER ' })]).toEqual([
    ...[SAMPLING, SAMPLING, confirmed('normal')],
  ])
  expect([take('normal'), take('normal', { after: 16 })]).toEqual([SAMPLING, confirmed('normal')])
  expect([take('error'), take('error', { after: 17 }), take('error', { after: 1 })]).toEqual([
    ...[SAMPLING, EXPIRED, confirmed('error')],
  ])
  expect([take('pending_normal'), take('pending_normal'), take('pending_normal')]).toEqual([
    ...[SAMPLING, 'offline confirmed_pending_as_offline', SAMPLING],
  ])
})

test('sure signs and failed readings end the sampling', () => {
  for (const type of ['offline', 'hardware_error', 'host_unreachable']) {
    take('normal')
    expect(take('offline', { type })).toBe(`offline ${type}`)
    expect([take('normal'), take('normal')]).toEqual([SAMPLING, confirmed('normal')])
  }
  take('normal')
  expect([take('unknown'), take('normal')]).toEqual(['unknown unknown_detected', SAMPLING])
})

test('five failed queries in a row are told, and every fifth after that is also logged', () => {
  const failures = (count: number) => {
    for (let failure = 0; failure < count; failure++) checker._reportProbeFailure('Laser', 'EPERM')
    const told = [
      vi.mocked(console.error).mock.calls.length,
      vi.mocked(log.error).mock.calls.length,
    ]
    return told
  }
  expect([failures(4), failures(1), failures(4), failures(1)]).toEqual([
    ...[
      [0, 0],
      [1, 1],
      [5, 1],
      [6, 2],
    ],
  ])
  expect(console.error).toHaveBeenCalledWith(
    '[PrinterHealthChecker]',
    '告警：打印机"Laser"探测持续失败已连续 5 次（EPERM），门禁处于「宁放行」失效状态。若为 EPERM/超时，疑似安全软件拦截 cscript，请将「澜舟印坊」加入信任列表',
  )
  expect(log.error).toHaveBeenCalledWith('printer_probe_failed', {
    printer: 'Laser',
    reason: 'EPERM',
    streak: 5,
    message: '打印机探测持续失败已连续 5 次，门禁处于「宁放行」失效状态',
  })
})
