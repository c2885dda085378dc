import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

let exits: typeof import('./exit-flag')

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  exits = await import('./exit-flag')
  fs.mkdirSync(path.dirname(exits.getExitFlagPath()), { recursive: true })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('five recoveries are allowed in five minutes, counted from the start of the program', () => {
  const askTimes = (count: number) => Array.from({ length: count }, exits.shouldAutoRestart)
  vi.advanceTimersByTime(299_000)
  expect(askTimes(6)).toEqual([true, true, true, true, true, false])
  vi.advanceTimersByTime(1000)
  expect(exits.shouldAutoRestart()).toBe(false)
  vi.advanceTimersByTime(1)
  expect(askTimes(6)).toEqual([true, true, true, true, true, false])
})

test('the exit flag tells reason, time and process; a failed write stops nobody', () => {
  vi.setSystemTime(1_700_000_000_000)
  exits.writeExitFlag('crash')
  const written = fs.readFileSync(exits.getExitFlagPath(), 'utf8')
  expect(written).toBe(`{"reason":"crash","timestamp":1700000000000,"pid":${process.pid}}`)

  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  fs.rmSync(exits.getExitFlagPath())
  fs.mkdirSync(exits.getExitFlagPath())
  exits.writeExitFlag('normal')
  expect(warn).toHaveBeenCalledOnce()
  fs.rmdirSync(exits.getExitFlagPath())
})

test('the marker of a window hidden in the tray comes and goes', () => {
  const warn = vi.spyOn(console, 'warn')
  exits.removeHideOnStartup()
  expect(exits.hasHideOnStartup()).toBe(false)
  exits.writeHideOnStartup()
  expect(exits.hasHideOnStartup()).toBe(true)
  expect(fs.readFileSync(exits.getHideOnStartupPath(), 'utf8')).toBe('1')
  exits.removeHideOnStartup()
  expect(exits.hasHideOnStartup()).toBe(false)
  expect(warn).not.toHaveBeenCalled()
})
