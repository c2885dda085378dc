import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { printerWatch } from '../../../main/printer-watch'
import { delay } from '../../../shared/time-limit'
import type { LocalLogger } from '../../base/local-logger'
import { getPdfWorkerHost } from '../../pdf-worker/host'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { silence } from '../../test-tools/silence'
import type { GateDecision } from '../types'

const P = 'Front Desk Laser'
const WELL: GateDecision = { pass: true, status: 'normal' }
const refusal = (status: GateDecision['status']): GateDecision => ({
  pass: false,
  status,
  errorMsg: `因为${status}`,
})

let handler: AutoPrintQueueHandlerV2
let logger: LocalLogger
let watched: string[]
/** what a probe finds out, after a second */
let found: GateDecision | Error
let probes = 0
beforeEach(() => {
  vi.useFakeTimers()
  logger = silence()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(false)
  handler = new AutoPrintQueueHandlerV2()
  watched = []
  probes = 0
  vi.spyOn(handler, '_startAbnormalPrinterMonitor').mockImplementation((name) => {
    watched.push(name)
  })
  vi.spyOn(handler, '_resolvePrinterHealthGateUncached').mockImplementation(async () => {
    probes++
    await delay(1000)
    if (found instanceof Error) throw found
    return found
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Several ask at once; a probe has time to answer. */
async function ask(...options: { skipPassCache?: boolean }[]) {
  const asked = (options.length ? options : [{}]).map((option) =>
    handler._resolvePrinterHealthGate(P, '', option),
  )
  await vi.advanceTimersByTimeAsync(1000)
  return Promise.all(asked)
}

/** The lines of the operation log about decisions since the last look. */
function lines() {
  const all = vi.mocked(logger.warn).mock.calls.filter(([action]) => action === 'gate_decision')
  vi.mocked(logger.warn).mockClear()
  return all.map(([, fields]) => JSON.stringify(fields))
}

test.each<[string, GateDecision | Error, GateDecision, kept: boolean]>([
  ['a fault', refusal('error'), refusal('error'), true],
  ['a removed device', refusal('not_connected'), refusal('not_connected'), true],
  ['a state that nobody can tell', refusal('unknown'), refusal('unknown'), false],
  ['a doubtful state', refusal('pending_normal'), refusal('pending_normal'), false],
  [
    'a query that Windows forbids',
    new Error('spawn cscript EPERM'),
    {
      pass: false,
      status: 'probe_failed',
      errorMsg: '打印机状态探测失败(spawn cscript EPERM)，稍后自动重试',
    },
    false,
  ],
  ['a broken probe', new Error('broken'), { ...refusal('error'), errorMsg: 'broken' }, true],
])(
  '%s: who asks meanwhile shares the probe; only faults are kept and watched',
  async (_name, result, decision, kept) => {
    found = result
    expect(await ask({}, { skipPassCache: true })).toEqual([decision, decision])
    expect(probes).toBe(1)
    const line = { printer: P, pass: false, status: decision.status, reason: decision.errorMsg }
    expect(lines()).toEqual([
      JSON.stringify({ ...line, source: 'uncached', duration_ms: 1000 }),
      JSON.stringify({ ...line, source: 'joined_probe', duration_ms: 1000 }),
    ])
    expect(watched).toEqual(kept ? [P, P] : [])

    await vi.advanceTimersByTimeAsync(11_999)
    expect(await ask({ skipPassCache: true })).toEqual([decision])
    expect(probes).toBe(kept ? 1 : 2)
    if (!kept) return
    expect(lines()).toEqual([JSON.stringify({ ...line, source: 'cache_block', age_sec: 12 })])
    found = WELL
    expect(await ask()).toEqual([WELL])
    expect(handler._gateBlockCache.size).toBe(0)
  },
)

test('a pass serves for a minute, but neither a warm-up nor a printer that fails again and again', async () => {
  found = WELL
  await ask()
  await vi.advanceTimersByTimeAsync(58_999)
  expect([await ask(), probes]).toEqual([[WELL], 1])
  expect([await ask({ skipPassCache: true }), probes]).toEqual([[WELL], 2])
  lines()
  for (let failure = 0; failure < 3; failure++) handler._recordPrintFailure(P, 'printer_related')
  const errorMsg = '打印机近期打印连续失败已被熔断保护，约60秒后自动试探'
  expect(await ask()).toEqual([{ pass: false, status: 'circuit_open', errorMsg }])
  const line = { printer: P, pass: false, status: 'circuit_open', reason: errorMsg }
  expect(lines()).toEqual([
    JSON.stringify({ ...line, source: 'circuit_breaker', remaining_sec: 60 }),
  ])
  // The gate takes no trial away from the printer's loop.
  await vi.advanceTimersByTimeAsync(60_000)
  await ask()
  expect(handler._canSendToPrinter(P)).toEqual({ canSend: true, reason: 'half_open' })
})

test('under the watch helper nothing is kept, and what was kept before waits', async () => {
  found = WELL
  await ask()
  vi.mocked(printerWatch.isWatchSourceEnabled).mockReturnValue(true)
  found = refusal('offline')
  expect(await ask()).toEqual([found])
  expect([handler._gateBlockCache.size, watched]).toEqual([0, [P]])
  vi.mocked(printerWatch.isWatchSourceEnabled).mockReturnValue(false)
  expect(await ask()).toEqual([WELL])
})

test('orders that arrive together warm their printer up once, whatever comes of it', async () => {
  const worker = vi.spyOn(getPdfWorkerHost(), 'ensureStarted').mockReturnValue(false)
  found = WELL
  const warmUps = ['', 'default', P, P].map((name) => handler.warmUpPrinterGate(name))
  const entry = handler._resolvePrinterHealthGate(P)
  await vi.advanceTimersByTimeAsync(1000)
  await Promise.all([entry, ...warmUps])
  const told = vi.mocked(logger.info).mock.calls.map(([, fields]) => JSON.stringify(fields))
  expect([probes, worker.mock.calls.length, told]).toEqual([
    ...[1, 1],
    [
      JSON.stringify({ scene: 'warmup_start', printer: P }),
      JSON.stringify({ scene: 'warmup_done', printer: P, duration_ms: 1000 }),
    ],
  ])
  vi.spyOn(handler, '_resolvePrinterHealthGate').mockRejectedValue(new Error('x'.repeat(200)))
  await handler.warmUpPrinterGate(P)
  const failure = { scene: 'warmup_error', printer: P, error: 'x'.repeat(120) }
  expect(logger.info).toHaveBeenLastCalledWith('gate_probe', failure)
  expect(handler._gateWarmups.size).toBe(0)
})
