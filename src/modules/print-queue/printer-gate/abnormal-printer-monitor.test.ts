/*
 * Drives the monitor with scripted probes under fake timers and compares what it reports with a
 * written transcript. The helper `watch` merges log calls and handovers into one list of lines,
 * each led by the seconds since `start`, so the order and the timing of events are checked
 * together. The table plays one printer through readings, vetoes and failures; the later tests
 * cover the time limit and the order of the queue. Several tests also count the pending timers,
 * since a watch that has ended must leave none behind.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PnpStatus, PrePrintVerdict } from '../../windows-common-utils/types'
import { AbnormalPrinterMonitor } from './abnormal-printer-monitor'
import type { OfflineFlagSample } from './offline-flag'

const start = Date.parse('2026-03-01T08:00:00.000Z')
beforeEach(() => {
  vi.useFakeTimers({ now: start })
})
afterEach(() => {
  vi.useRealTimers()
})

/**
 * Called without an argument it gives a successful reading that has no flag value, which the first
 * case expects to count as well.
 */
const flag = (WorkOffline?: unknown) =>
  ({ success: true, data: { WorkOffline } }) as OfflineFlagSample
const failed: OfflineFlagSample = { success: false, error: 'watch_degraded' }
const here: PnpStatus = { success: true, matched: true, isPhantom: false }
const gone: PnpStatus = { ...here, isPhantom: true, status: 'Unknown', problem: 45 }
const well: PrePrintVerdict = {
  success: true,
  hasError: false,
  canContinue: true,
  errorMessage: null,
}
const jammed: PrePrintVerdict = {
  ...well,
  hasError: true,
  canContinue: false,
  errorType: 'hardware_error',
  errorMessage: '卡纸了',
}

/** The first answers in turn, the last one for good. */
const answers =
  <T>(...all: T[]) =>
  async () =>
    (all.length > 1 ? all.shift() : all[0]) as T

/** A monitor with everything it says, each line with the second in which it was said. */
function watch(probes: Partial<ConstructorParameters<typeof AbnormalPrinterMonitor>[0]['probes']>) {
  // Log lines and handovers share this array, so a handover that came before its log line would
  // fail the comparison.
  const lines: string[] = []
  const say = (...parts: unknown[]) =>
    lines.push([`${(Date.now() - start) / 1000}`, ...parts].join(' '))
  // The defaults describe a printer in good order; a case overrides just the probes that it is
  // about.
  const monitor = new AbnormalPrinterMonitor({
    probes: {
      getPrinterStatusFastUncached: answers(flag(false)),
      getPrinterPnPStatus: answers(here),
      checkPrinterErrors: answers(well),
      ...probes,
    },
    // `probe_ms` is taken out; the other values are joined in the order in which the monitor lists
    // its fields, so reordering those fields changes the expected lines.
    log: (scene, name, { probe_ms, ...fields }) => say(scene, name, ...Object.values(fields)),
    onHandover: (name, scene) => say('handed over', name, scene),
    intervalMs: 2000,
  })
  return { monitor, lines }
}

// Scans fall on even seconds because of the interval of 2000 ms. Lines at odd seconds come from
// the recheck one second after a first well reading, or from a probe that ran into its time limit:
// the one begun at 5 gives up at 13, after the default 8000 ms.
test.each<[string, Parameters<typeof watch>[0], string[]]>([
  [
    'is back after two good readings, the second of which comes early',
    {
      getPrinterStatusFastUncached: answers(
        ...[flag('True'), flag('true'), flag(false), flag(true), flag('False'), flag()],
      ),
    },
    [
      '0 monitor_start A',
      '0 monitor_probe A true 0',
      '2 monitor_probe A true 0',
      '4 monitor_probe A false 1',
      '5 monitor_probe A true 0',
      '6 monitor_probe A false 1',
      '7 monitor_probe A false 2',
      '7 monitor_restore A 2 7000',
      '7 handed over A monitor_restore',
    ],
  ],
  [
    'stays watched while its device is gone or it cannot print, though its flag looks well',
    {
      getPrinterPnPStatus: answers(gone, { ...gone, matched: false }),
      checkPrinterErrors: answers(jammed, well),
    },
    [
      '0 monitor_start A',
      '0 monitor_probe A false 1',
      '1 monitor_probe A false 2',
      '1 monitor_restore_vetoed_by_pnp A Unknown 45',
      '2 monitor_probe A false 1',
      '3 monitor_probe A false 2',
      '3 monitor_restore_vetoed_by_check A hardware_error 卡纸了',
      '4 monitor_probe A false 1',
      '5 monitor_probe A false 2',
      '5 monitor_restore A 2 5000',
      '5 handed over A monitor_restore',
    ],
  ],
  [
    'is not well while nobody can look',
    {
      getPrinterStatusFastUncached: vi
        .fn()
        .mockResolvedValue(flag(false))
        .mockResolvedValueOnce(flag(false))
        .mockResolvedValueOnce(failed)
        .mockResolvedValueOnce(flag(false))
        .mockRejectedValueOnce(new Error('spawn EPERM'))
        .mockResolvedValueOnce(flag(false))
        .mockReturnValueOnce(new Promise(() => {})),
    },
    [
      '0 monitor_start A',
      '0 monitor_probe A false 1',
      '1 monitor_probe_failed A watch_degraded',
      '2 monitor_probe A false 1',
      '3 monitor_probe_error A spawn EPERM',
      '4 monitor_probe A false 1',
      '13 monitor_probe_failed A probe_timeout',
      '14 monitor_probe A false 1',
      '15 monitor_probe A false 2',
      '15 monitor_restore A 2 15000',
      '15 handed over A monitor_restore',
    ],
  ],
])('a printer %s', async (_name, probes, expected) => {
  const { monitor, lines } = watch(probes)
  monitor.start('A')
  // The second start must change nothing: each transcript has a single `monitor_start` line.
  monitor.start('A')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(lines).toEqual(expected)
  // No timer may be left, neither the scan's interval nor a recheck.
  expect([monitor.isActive('A'), vi.getTimerCount()]).toEqual([false, 0])
})

test('after five minutes in vain each printer goes back to the gate', async () => {
  const { monitor, lines } = watch({ getPrinterStatusFastUncached: answers(failed) })
  monitor.start('A')
  monitor.start('B')
  await vi.advanceTimersByTimeAsync(300_000)
  // At 300 s the age equals the limit but does not exceed it, so the watch goes on until the scan
  // at 302 s.
  expect(monitor.isActive('A')).toBe(true)
  // Drops the failed readings of the first five minutes, so that only the end is compared.
  lines.length = 0
  await vi.advanceTimersByTimeAsync(10_000)
  expect(lines).toEqual(
    ['A', 'B'].flatMap((name) => [
      `302 monitor_forced_restore ${name} max_duration_5min`,
      `302 handed over ${name} monitor_forced_restore`,
    ]),
  )
  expect(vi.getTimerCount()).toBe(0)
  // A printer that was given up can be watched again, and its first probe starts at once, without
  // waiting for a scan.
  monitor.start('A')
  await vi.advanceTimersByTimeAsync(0)
  expect(lines.at(-1)).toBe('310 monitor_probe_failed A watch_degraded')
  monitor.stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('one probe runs at a time, and a printer that is told to be well comes first', async () => {
  const asked: string[] = []
  let running = 0
  const { monitor } = watch({
    // The number after the name counts the probes running at that moment; a 2 would show that two
    // overlap.
    async getPrinterStatusFastUncached(name) {
      asked.push(`${name}${++running}`)
      await new Promise((resolve) => setTimeout(resolve, 900))
      running--
      return flag(true)
    },
  })
  // A is probed at once. The others are each put in front of the queue while A is busy, which
  // leaves D, C, B.
  for (const name of ['A', 'B', 'C', 'D']) monitor.start(name)
  monitor.kick('A')
  // Neither kick has an effect: A is being probed just now, and the other name is not watched.
  monitor.kick('nobody')
  await vi.advanceTimersByTimeAsync(1900)
  // B waits since its start and keeps its place.
  monitor.kick('A')
  // At 1.9 s C is being probed and B waits. A goes in front of B, and this kick leaves B where it
  // is, so A starts at 2.7 s and B at 3.6 s.
  monitor.kick('B')
  await vi.advanceTimersByTimeAsync(2000)
  expect(asked).toEqual(['A1', 'D1', 'C1', 'A1', 'B1'])
  // B's probe is still running here. It ends at 4.5 s, finds its watch over and must start nothing
  // further.
  monitor.stop()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([asked.length, vi.getTimerCount()]).toEqual([5, 0])
})
