/*
 * Runs the client against real child processes on a simulated PC, with faults set to make the
 * helper crash, refuse to start, cut its lines or outlive its stop. The client's clock is faked
 * and moved by hand, while the processes answer in real time. So the tests wait for a logged scene
 * before they move the clock, and then check that a pause ends on the exact millisecond.
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { changePrinter } from '../../../sim/printers'
import type { PrintingFaults } from '../../../sim/printers/fresh'
import { findProcesses } from '../../../sim/windows/processes.cjs'
import { changeWindowsState, readWindowsState } from '../../../sim/windows/state'
import { appConfig } from '../settings/config'
import { followScenes } from './test-watch'

// Hoisted above the imports, so the variable is set before the modules they load are evaluated.
vi.hoisted(() => vi.stubEnv('SIM_PACKAGED', '1'))

const pc = thisPc()
// A packaged client looks for the helper below `resourcesPath`, so this has to point into the
// simulated program folder before a helper is started.
Object.assign(process, { resourcesPath: path.join(pc.program, 'resources') })
const LASER = 'Front Desk Laser'
const COLOUR = '彩色激光 (二楼)'

const { PrinterWatch } = await import('.')
let watch: InstanceType<typeof PrinterWatch>
let scenes: ReturnType<typeof followScenes>

/**
 * Replaces the earlier faults as a whole; undefined removes them.
 */
const setFaults = (faults: PrintingFaults['watch']) =>
  changeWindowsState(pc.windows, 'printing-faults', () => ({ watch: faults }))
/** The helpers that run on this PC. */
const helpers = () => findProcesses(readWindowsState(pc.windows, 'processes'), 'printer-watch.exe')

beforeEach(() => {
  // Just these are faked. Immediates and ticks stay real, so the output and the exit of a child
  // process still get through.
  vi.useFakeTimers({
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  })
  scenes = followScenes()
  appConfig.printer_status_source = 'go'
  watch = new PrinterWatch()
})
afterEach(async () => {
  watch.stop()
  // A helper that ignores its stop is killed by a timer on the faked clock, so the clock must move
  // before real time returns.
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  vi.unstubAllEnvs()
  // The line above also took away the variable set at the top, which the next test needs.
  vi.stubEnv('SIM_PACKAGED', '1')
  // Waits until the processes are gone, so that no helper of this test is counted in the next one.
  await expect.poll(helpers).toEqual([])
  setFaults(undefined)
})

test('a helper that crashes at once is tried five times; then the shop goes on without it', async () => {
  setFaults({ endsAfter: 0 })
  watch.start()
  // Four pauses separate five tries. After the fifth exit no pause is left, and the client falls
  // back.
  for (const pause of [1000, 2000, 4000, 8000]) {
    await scenes.next('helper_exit')
    vi.advanceTimersByTime(pause - 1)
    expect(watch.proc).toBeNull()
    vi.advanceTimersByTime(1)
    expect(watch.proc).not.toBeNull()
  }
  expect(await scenes.next('helper_exit')).toMatchObject({ code: 3, respawnCount: 5 })
  expect(scenes.take().slice(-3)).toEqual([
    { scene: 'helper_degraded', reason: 'crash_loop', count: 5 },
    { scene: 'source_auto_fallback', from: 'go', to: 'legacy', reason: 'helper_degraded' },
    { scene: 'source_switch', from: 'go', to: 'legacy' },
  ])
  expect(watch.isWatchSourceEnabled()).toBe(false)
  // Long enough to show that no timer starts a helper again. The delayed start has by then cleared
  // `degraded` and recorded the legacy source.
  vi.advanceTimersByTime(600_000)
  expect([watch.proc, watch.degraded, watch._runningSource]).toEqual([null, false, 'legacy'])
})

test('who insists on the helper gets another five tries every minute', async () => {
  vi.stubEnv('PRINTER_STATUS_SOURCE', 'go')
  setFaults({ endsAfter: 0 })
  // Four failures are counted beforehand, and `start` does not reset them, so the first crash is
  // the fifth.
  watch.respawnCount = 4
  watch.start()
  expect(await scenes.next('helper_exit')).toMatchObject({ respawnCount: 5 })
  vi.advanceTimersByTime(59_999)
  expect([watch.proc, watch.degraded]).toEqual([null, true])
  vi.advanceTimersByTime(1)
  expect([watch.degraded, watch.respawnCount]).toEqual([false, 0])
  expect(await scenes.next('helper_exit')).toMatchObject({ respawnCount: 1 })
})

test('a helper that security software took away is done without at once', () => {
  const program = watch.getExePath()
  // Renamed and not deleted, so that it can be put back at the end for the tests that follow.
  fs.renameSync(program, `${program}.quarantined`)
  watch.start()
  vi.advanceTimersByTime(5000)
  expect(scenes.take()).toEqual([
    { scene: 'helper_exe_missing', path: program },
    { scene: 'source_auto_fallback', from: 'go', to: 'legacy', reason: 'helper_missing' },
    { scene: 'source_switch', from: 'go', to: 'legacy' },
  ])
  // The fallback happens inside `start`, after both intervals were set, so the zero shows that
  // `stop` cleared them and that the delayed start added none.
  expect([watch.getSource(), vi.getTimerCount()]).toEqual(['legacy', 0])

  vi.stubEnv('PRINTER_STATUS_SOURCE', 'go')
  watch.start()
  expect(scenes.take()).toEqual([{ scene: 'helper_exe_missing', path: program }])
  // A missing program is not counted as a failure, so the forced client is not degraded either.
  expect([watch.getSource(), watch.degraded]).toEqual(['go', false])
  fs.renameSync(`${program}.quarantined`, program)
})

test('a helper that Windows refuses to start counts as a crash', async () => {
  // Without the execute permission the file exists but cannot be run. The failure arrives as an
  // exit, and the permission is back before the first pause of 1000 ms is over.
  fs.chmodSync(watch.getExePath(), 0o644)
  watch.start()
  expect(await scenes.next('helper_exit')).toMatchObject({ respawnCount: 1 })
  fs.chmodSync(watch.getExePath(), 0o755)
  vi.advanceTimersByTime(1000)
  await scenes.next('helper_ready')
})

test('lines cut inside a character arrive whole, and so do complaints', async () => {
  setFaults({ cutsLines: true, complaint: '无法打开打印机' })
  watch.start()
  await scenes.next('helper_ready')
  // Listens before the command is sent, so the first report cannot be missed.
  const isReported = new Promise((resolve) => watch.once('printer_status', resolve))
  watch.watch([COLOUR])
  expect(await isReported).toMatchObject({ name: COLOUR, state: 'normal' })
  expect(await scenes.next('helper_stderr_error')).toMatchObject({ line: '无法打开打印机' })
})

test('a helper that survives its replacement is heard no more, and then killed', async () => {
  setFaults({ survivesStop: true })
  watch.start()
  const { pid: old } = await scenes.next('helper_ready')
  await watch.ensureWatch([LASER])
  // Taken now because the switch sets `proc` to null, and the test still has to hear the old
  // process afterwards.
  const { stdout } = (watch.proc as unknown as { child: ChildProcess }).child
  watch.applySourceChange('legacy')
  vi.advanceTimersByTime(500)
  watch.applySourceChange('go')

  // Proves that the old helper did speak of the jam. Without that, the unchanged state below could
  // simply mean that no report was sent.
  const speaksAgain = once(stdout as Readable, 'data')
  changePrinter(pc, LASER, { state: 'jam', delays: { fault: 0 } })
  expect(`${await speaksAgain}`).toContain('paper_jam')
  expect(watch.getPrinterState(LASER)).toMatchObject({ state: 'normal' })
  expect(await watch.ensureWatch(['another'])).toBe(false)

  // The second switch began the pause anew, and one start follows.
  vi.advanceTimersByTime(1199)
  // 1699 ms after the first switch its own pause of 1200 ms would be long over, so the second
  // switch must have cancelled it.
  expect(watch.proc).toBeNull()
  vi.advanceTimersByTime(1)
  const { pid } = await scenes.next('helper_ready')
  await expect.poll(helpers).toEqual([expect.objectContaining({ pid })])
  expect(pid).not.toBe(old)
  // The pool was emptied before the new start, and the end of the replaced helper was not counted
  // as a failure.
  expect([watch.printerStates.size, watch.respawnCount]).toEqual([0, 0])
  vi.advanceTimersByTime(10_000)
  expect(helpers()).toHaveLength(1)
})
