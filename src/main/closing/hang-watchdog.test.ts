import fs from 'node:fs'
import path from 'node:path'
import { powerMonitor } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { startHangWatchdog } from './hang-watchdog'
import { saveOrdersAtOnce } from './last-save'

vi.mock('./last-save', () => ({ saveOrdersAtOnce: vi.fn() }))

const folder = thisPc().temp
const lastRelaunch = path.join(folder, '.hang_relaunch')
const app = { getPath: () => folder, relaunch: vi.fn(), exit: vi.fn() }

beforeEach(() => {
  vi.useFakeTimers({ now: 1_700_000_000_000 })
  vi.spyOn(console, 'error').mockReturnValue()
  startHangWatchdog(app)
})
afterEach(() => {
  vi.useRealTimers()
  vi.clearAllMocks()
  fs.rmSync(lastRelaunch, { force: true })
})

/** The loop was blocked for so long when the next tick comes. */
function tick({ late }: { late: number }) {
  vi.setSystemTime(Date.now() + late)
  vi.advanceTimersByTime(5000)
}

test('three late ticks in a row relaunch the program, and the time is kept', () => {
  for (const late of [30_000, 0, 10_001, 10_000, 10_001, 10_001]) tick({ late })
  expect(app.relaunch).not.toHaveBeenCalled()
  tick({ late: 10_001 })
  expect(app.relaunch).toHaveBeenCalledOnce()
  expect(saveOrdersAtOnce).toHaveBeenCalledBefore(app.exit)
  expect(app.exit).toHaveBeenCalledExactlyOnceWith(0)
  expect(fs.readFileSync(lastRelaunch, 'utf8')).toBe(`${Date.now()}`)
})

test('a program that hangs ends even when its relaunch fails', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  app.relaunch.mockImplementationOnce(() => {
    throw new Error('broken')
  })
  for (const late of [20_000, 20_000, 20_000]) tick({ late })
  expect(app.exit).toHaveBeenCalledOnce()
})

test('a relaunch waits until the last one is five minutes ago', () => {
  fs.writeFileSync(lastRelaunch, `${Date.now()}\n`)
  for (let time = 0; time < 285_000; time += 95_000) tick({ late: 90_000 })
  expect(app.relaunch).not.toHaveBeenCalled()
  tick({ late: 11_000 })
  expect(app.relaunch).toHaveBeenCalledOnce()
})

test('an unreadable time of the last relaunch counts as none', () => {
  fs.writeFileSync(lastRelaunch, 'yesterday')
  for (const late of [20_000, 20_000, 20_000]) tick({ late })
  expect(app.relaunch).toHaveBeenCalledOnce()
})

test('the hours that the computer sleeps are no hang', () => {
  for (const late of [20_000, 20_000]) tick({ late })
  powerMonitor.emit('suspend')
  vi.setSystemTime(Date.now() + 3_600_000)
  powerMonitor.emit('resume')
  tick({ late: 20_000 })
  expect(app.relaunch).not.toHaveBeenCalled()
})
