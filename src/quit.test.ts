import fs from 'node:fs'
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'

/**
 * One object is handed out for good, so a test can replace saved even after the quit has begun.
 */
const outbox = vi.hoisted(() => ({ saved: async () => {} }))
vi.mock('./main/upkeep/power-manager', () => ({ releasePowerManagement: async () => {} }))
vi.mock('./modules/order/order-abandon', () => ({ getOrderAbandon: () => outbox }))

let quit: typeof import('./quit')
let exitFlag: typeof import('./main/closing/exit-flag')
let shellState: typeof import('./shell-state').shellState
let exit: MockInstance
let relaunch: MockInstance
const preventDefault = vi.fn()

beforeEach(async () => {
  // Only these three are faked; promises and file access go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  vi.resetModules()
  outbox.saved = async () => {}
  const { app } = await import('electron')
  exit = vi.spyOn(app, 'exit').mockReturnValue()
  relaunch = vi.spyOn(app, 'relaunch').mockReturnValue()
  quit = await import('./quit')
  exitFlag = await import('./main/closing/exit-flag')
  shellState = (await import('./shell-state')).shellState
  // The flag lies on disk and outlives the module reset, so a reason from the test before would be
  // read as this one's.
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
  // Uses up restarts beforehand. After four, the quit's own request is the fifth and is still
  // granted; after five it is the sixth and is refused.
  for (let recovery = 0; recovery < recoveries; recovery++) exitFlag.shouldAutoRestart()
  exitFlag.flags.forceQuit = forceQuit
  shellState.isUpdating = isUpdating
  // The platform asks again for every window that closes and for every further quit.
  quit.onBeforeQuit({ preventDefault })
  quit.onBeforeQuit({ preventDefault })
  expect(writtenReason()).toBe(reason)
  expect(relaunch).toHaveBeenCalledTimes(relaunches)
  // Both calls are held back, but the second stops at isQuitting, so the reason is classified once
  // and at most one relaunch is ordered.
  expect(preventDefault).toHaveBeenCalledTimes(2)
  await vi.waitFor(() => expect(exit.mock.calls).toEqual([[0]]))
})

test('a refused second instance leaves no trace', () => {
  shellState.isSecondInstanceQuit = true
  quit.onBeforeQuit({ preventDefault })
  // The quit is not held back either, so the platform ends this instance by itself.
  expect([writtenReason(), preventDefault.mock.calls]).toEqual([null, []])
})

/** A running program whose parts note what is asked of them. */
function running(parts: { onAppWillQuit?: () => Promise<unknown> } = {}) {
  const did: string[] = []
  const note = (what: string) => async () => void did.push(what)
  outbox.saved = note('notices saved')
  Object.assign(shellState, {
    terminalSocketClient: { disconnect: note('link closed') },
    directoryListener: {
      // Throws on purpose: one broken step must not keep the others from running.
      stop() {
        throw new Error('broken')
      },
    },
    unifiedQueueManager: {
      stopConsistencyCheck: note('store ends'),
      flushAll: note('tasks saved'),
    },
    autoPrintQueueHandler: {
      pauseQueue: note('queue paused'),
      onAppWillQuit: parts.onAppWillQuit ?? note('loops end'),
    },
  })
  return did
}

test('nothing new begins before the orders are saved, and they are saved again at the very end', async () => {
  const did = running()
  exit.mockImplementation(() => did.push('exit'))
  quit.onBeforeQuit({ preventDefault })
  await vi.waitFor(() => expect(did.at(-1)).toBe('exit'))
  const saved = ['tasks saved', 'notices saved']
  expect(did).toEqual([
    ...['queue paused', 'link closed', ...saved],
    ...['store ends', 'loops end', ...saved, 'exit'],
  ])
})

// The last save begins 1000 ms before the limit: 5000 - 1000 = 4000 for a quit, 3000 - 1000 = 2000
// for the close.
test.each`
  case           | forceQuit | saves   | ends
  ${'a quit'}    | ${false}  | ${4000} | ${5000}
  ${'the close'} | ${true}   | ${2000} | ${3000}
`(
  'a hanging step keeps $case from neither the last save nor the exit',
  async ({ forceQuit, saves, ends }) => {
    exitFlag.flags.forceQuit = forceQuit
    // This promise never settles, so the clean-up never finishes and only the time limit can lead
    // on to the last save.
    const did = running({ onAppWillQuit: () => new Promise(() => {}) })
    quit.onBeforeQuit({ preventDefault })
    await vi.advanceTimersByTimeAsync(saves - 1)
    expect(did.at(-1)).toBe('store ends')
    // From here the last save hangs as well, which leaves the exit to the timer set at the start
    // of the quit.
    outbox.saved = () => new Promise(() => {})
    await vi.advanceTimersByTimeAsync(1)
    expect(did.at(-1)).toBe('tasks saved')
    await vi.advanceTimersByTimeAsync(ends - saves - 1)
    expect(exit).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(exit).toHaveBeenCalledExactlyOnceWith(0)
  },
)

test('whatever fails on the way out, the program ends', async () => {
  const { app } = await import('electron')
  vi.spyOn(app, 'relaunch').mockImplementation(() => {
    throw new Error('broken')
  })
  // An empty object passes the optional chaining, and then calling its absent methods throws, in
  // both saves and in the clean-up between them.
  shellState.unifiedQueueManager = {} as typeof shellState.unifiedQueueManager
  quit.onBeforeQuit({ preventDefault })
  await vi.waitFor(() => expect(exit.mock.calls).toEqual([[0]]))
})
