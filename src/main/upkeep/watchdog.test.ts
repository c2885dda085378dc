import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { changeWindowsState, readWindowsState } from '../../../sim/windows/state'

vi.hoisted(() => vi.stubEnv('SIM_PACKAGED', '1'))

const pc = thisPc()
const resourcesPath = path.join(pc.program, 'resources')
Object.assign(process, { resourcesPath })

const running = () => readWindowsState(pc.windows, 'processes')
const stopFile = path.join(app.getPath('userData'), 'watchdog-stop')

let watchdog: typeof import('./watchdog')
beforeEach(async () => {
  vi.resetModules()
  watchdog = await import('./watchdog')
  fs.mkdirSync(app.getPath('userData'), { recursive: true })
  changeWindowsState(pc.windows, 'processes', () => [
    { name: 'Watchdog.EXE', pid: 1, args: [] },
    { name: 'explorer.exe', pid: 2, args: [] },
  ])
})

test('one watchdog runs beside the program and is told when to let go', async () => {
  fs.writeFileSync(stopFile, 'of the last run')
  watchdog.startWatchdog()
  const args = ['--exe', app.getPath('exe'), '--userdata', app.getPath('userData')]
  await vi.waitFor(() =>
    expect(running()).toEqual([
      expect.objectContaining({ name: 'explorer.exe' }),
      expect.objectContaining({ name: 'watchdog.exe', args }),
    ]),
  )
  expect(fs.existsSync(stopFile)).toBe(false)

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  watchdog.stopWatchdog()
  watchdog.stopWatchdog()
  changeWindowsState(pc.windows, 'processes', () => [{ name: 'watchdog.exe', pid: 1, args: [] }])
  vi.advanceTimersByTime(2000)
  expect(running()).toEqual([])
  vi.useRealTimers()
  expect(JSON.parse(fs.readFileSync(stopFile, 'utf8'))).toEqual({
    timestamp: expect.any(Number),
    pid: process.pid,
  })
})

test('who quits before the watchdog has started gets none', async () => {
  fs.rmSync(stopFile, { force: true })
  watchdog.stopWatchdog()
  await watchdog.spawnWatchdogProcess(watchdog.getWatchdogPath())
  watchdog.stopWatchdog()
  expect(fs.existsSync(stopFile)).toBe(false)
})

test('without the program nothing is ended or started', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const program = watchdog.getWatchdogPath()
  expect(program).toBe(path.join(resourcesPath, 'watchdog/watchdog.exe'))
  fs.renameSync(program, `${program}.quarantined`)
  fs.writeFileSync(stopFile, '')
  watchdog.startWatchdog()
  expect(fs.existsSync(stopFile)).toBe(true)
})
