/*
 * Tests the two ways of keeping the PC awake: the time-outs of the power plan, set through
 * simulated `powercfg` commands, and Electron's power-save blocker. The time-outs are read back
 * from the simulated Windows after switching off and giving back, also across runs, failed queries
 * and a quit in mid-start.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, changeWindowsState, readWindowsState } from '../../../sim/windows/state'

answerInProcess()
const { windows, log } = thisPc()
/**
 * In seconds, and all whole minutes, so the way through `powercfg /change`, which takes minutes,
 * gives back exactly the same numbers.
 */
const original = { STANDBYIDLE: { ac: 1800, dc: 900 }, HIBERNATEIDLE: { ac: 0, dc: 10800 } }
const never = { STANDBYIDLE: { ac: 0, dc: 0 }, HIBERNATEIDLE: { ac: 0, dc: 0 } }
const currentPlan = () => readWindowsState(windows, 'power')

/** A new run of the program: nothing is left of the last one but its files. */
async function startProgram() {
  // The time-outs found are held in module variables; only a fresh import makes the next run
  // depend on the kept file.
  vi.resetModules()
  const { app } = await import('electron')
  fs.mkdirSync(app.getPath('userData'), { recursive: true })
  return import('./power-plan')
}

beforeEach(() => {
  changeWindowsState(windows, 'power', () => structuredClone(original))
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  changeWindowsState(windows, 'faults', () => [])
  changeWindowsState(windows, 'system', (system) => ({ ...system, language: 'zh-CN' }))
  vi.useRealTimers()
})

test.each(['zh-CN', 'en-US', 'ja-JP'] as const)(
  'sleeping is off while it runs, on %s',
  async (language) => {
    changeWindowsState(windows, 'system', (system) => ({ ...system, language }))
    const plan = await startProgram()
    await plan.preventSystemSleep()
    expect(currentPlan()).toEqual(never)
    await plan.restoreSystemSleep()
    // The clean-up and the quit may both give back, so a second call must change nothing.
    await plan.restoreSystemSleep()
    expect(currentPlan()).toEqual(original)
  },
)

test('the time-outs survive a run that ended without giving them back', async () => {
  // 61 seconds are no whole minutes: rounded up they become 2, hence the 120 expected below.
  // Rounding down could turn a short time-out into 0, which means never.
  changeWindowsState(windows, 'power', (power) => {
    power.STANDBYIDLE.dc = 61
  })
  await (await startProgram()).preventSystemSleep()
  const next = await startProgram()
  // This run reads only zeros, left by the first, and must take the real time-outs from the kept
  // file.
  await next.preventSystemSleep()
  await next.restoreSystemSleep()
  const given = { ...original, STANDBYIDLE: { ac: 1800, dc: 120 } }
  expect(currentPlan()).toEqual(given)

  // Given back, they no longer stand in for a 0 that the operator has chosen.
  changeWindowsState(windows, 'power', () => structuredClone(never))
  const last = await startProgram()
  await last.preventSystemSleep()
  await last.restoreSystemSleep()
  expect(currentPlan()).toEqual(never)
})

test('a time-out that could not be read stays as it is, also at the end', async () => {
  const query = { command: 'powercfg', exitCode: 1 }
  // Fails once, so the second attempt reads the value and hibernation is switched off. The standby
  // query below fails both times, so its time-outs are neither changed nor given back.
  addCommandFault(windows, { ...query, args: 'HIBERNATEIDLE', times: 1 })
  addCommandFault(windows, { ...query, args: 'STANDBYIDLE' })
  const plan = await startProgram()
  await plan.preventSystemSleep()
  expect(currentPlan()).toEqual({ ...never, STANDBYIDLE: original.STANDBYIDLE })
  await plan.restoreSystemSleep()
  expect(currentPlan()).toEqual(original)
})

test('a quit during the start leaves the plan as it was', async () => {
  const plan = await startProgram()
  // Not awaited on purpose: the release arrives while the queries are still running, and the start
  // must then stop before its first change.
  const start = plan.preventSystemSleep()
  await plan.restoreSystemSleep()
  await start
  expect(currentPlan()).toEqual(original)

  // Slows only the switch to never; giving back sends 30 minutes and does not match.
  addCommandFault(windows, { command: 'powercfg', args: 'standby-timeout-ac 0', delay: 300 })
  const commands = path.join(log, 'commands.jsonl')
  // Removes the earlier commands, so the wait below can only be met by a change of this start.
  fs.rmSync(commands)
  const slowStart = plan.preventSystemSleep()
  await vi.waitFor(() => expect(fs.readFileSync(commands, 'utf8')).toContain('"/change"'))
  // Has to wait for the slow change, which would otherwise land last and leave standby off.
  await plan.restoreSystemSleep()
  await slowStart
  expect(currentPlan()).toEqual(original)
})

test('a blocker that somebody ended is replaced within half a minute', async () => {
  // Only the intervals are faked, so that other timers keep running while the release is awaited.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  vi.resetModules()
  const { powerSaveBlocker } = await import('electron')
  const start = vi.spyOn(powerSaveBlocker, 'start')
  const { startPowerManagement, releasePowerManagement } = await import('./power-manager')
  const blocker = () => start.mock.results.at(-1)?.value as number

  startPowerManagement()
  // Two patrols pass, and both find the blocker running.
  vi.advanceTimersByTime(60_000)
  expect(start).toHaveBeenCalledExactlyOnceWith('prevent-app-suspension')
  powerSaveBlocker.stop(blocker())
  vi.advanceTimersByTime(30_000)
  expect(start).toHaveBeenCalledTimes(2)

  await releasePowerManagement()
  // The patrol has to be stopped too, or it would start a new blocker after the release.
  vi.advanceTimersByTime(60_000)
  expect(start).toHaveBeenCalledTimes(2)
  expect(powerSaveBlocker.isStarted(blocker())).toBe(false)
})
