import fs from 'node:fs'
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'

vi.mock('./start-up', () => ({ openMainWindow: vi.fn() }))
vi.mock('./main/power-manager', () => ({ releasePowerManagement: async () => {} }))

let quit: typeof import('./quit')
let exitFlag: typeof import('./main/exit-flag')
let shellState: typeof import('./shell-state').shellState
let exit: MockInstance
let relaunch: MockInstance
const preventDefault = vi.fn()

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  vi.resetModules()
  const { app } = await import('electron')
  exit = vi.spyOn(app, 'exit').mockReturnValue()
  relaunch = vi.spyOn(app, 'relaunch').mockReturnValue()
  quit = await import('./quit')
  exitFlag = await import('./main/exit-flag')
  shellState = (await import('./shell-state')).shellState
  fs.rmSync(exitFlag.getExitFlagPath(), { force: true })
})
afterEach(() => {
  vi.useRealTimers()
  vi.clearAllMocks()
})

const writtenReason = () => {
  const file = exitFlag.getExitFlagPath()
  return fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')).reason : null
}

test.each`
  case                                | forceQuit | isUpdating | recoveries | reason           | relaunches
  ${'the operator closes'}            | ${true}   | ${false}   | ${0}       | ${'normal'}      | ${0}
  ${'the operator closes, an update'} | ${true}   | ${true}    | ${0}       | ${'normal'}      | ${0}
  ${'an update'}                      | ${false}  | ${true}    | ${0}       | ${'update'}      | ${0}
  ${'nobody asked for it'}            | ${false}  | ${false}   | ${4}       | ${'crash'}       | ${1}
  ${'nobody asked for it, once more'} | ${false}  | ${false}   | ${5}       | ${'crash_limit'} | ${0}
`('$case: $reason', async ({ forceQuit, isUpdating, recoveries, reason, relaunches }) => {
  for (let recovery = 0; recovery < recoveries; recovery++) exitFlag.shouldAutoRestart()
  exitFlag.flags.forceQuit = forceQuit
  shellState.isUpdating = isUpdating
  // The platform asks again for every window that closes and for every further quit.
  quit.onBeforeQuit({ preventDefault })
  quit.onBeforeQuit({ preventDefault })
  expect(writtenReason()).toBe(reason)
  expect(relaunch).toHaveBeenCalledTimes(relaunches)
  expect(preventDefault).toHaveBeenCalledTimes(2)
  await vi.waitFor(() => expect(exit.mock.calls).toEqual([[0]]))
})

test('a refused second instance leaves no trace', () => {
  shellState.isSecondInstanceQuit = true
  quit.onBeforeQuit({ preventDefault })
  expect([writtenReason(), preventDefault.mock.calls]).toEqual([null, []])
})

test('one failing or hanging step holds up neither the others nor the exit', async () => {
  const stopped: string[] = []
  Object.assign(shellState, {
    directoryListener: {
      stop() {
        throw new Error('broken')
      },
    },
    unifiedQueueManager: {
      stopConsistencyCheck() {
        throw new Error('broken')
      },
      flushAll: async () => stopped.push('flushed'),
    },
    autoPrintQueueHandler: {
      pauseQueue: () => stopped.push('paused'),
      onAppWillQuit: () => new Promise(() => {}),
    },
  })
  quit.onBeforeQuit({ preventDefault })
  await vi.advanceTimersByTimeAsync(4999)
  expect([stopped, exit.mock.calls]).toEqual([['paused'], []])
  await vi.advanceTimersByTimeAsync(1)
  expect(exit).toHaveBeenCalledWith(0)
})
