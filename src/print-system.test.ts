import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appConfig } from './main/config'
import { flags } from './main/exit-flag'
import { initializeAutoPrintSystem } from './print-system'
import { shellState } from './shell-state'

/** What the stand-ins were asked to do, in order, and what they answer. */
const pc = vi.hoisted(() => ({
  did: [] as string[],
  interrupted: [] as { id: string; orderNo?: string; orderSn?: string }[],
  answer: vi.fn(),
  purge: vi.fn(),
  mayPrint: vi.fn(),
}))

vi.mock('./main/device-id', () => ({ getDeviceUniqueId: async () => 'device' }))
vi.mock('./main/task-recovery', () => ({ showTaskRecoveryDialog: pc.answer }))
vi.mock('./queue-auto-start', () => ({ checkQueueAutoStartCondition: pc.mayPrint }))
vi.mock('./business-modules', () => {
  const note = (what: string) => () => pc.did.push(what)
  const store = {
    setMainWindow: note('store: window'),
    setIdentity: note('store: identity'),
    syncOfflineTasks: async () => ({ success: true, resetTasksInfo: pc.interrupted }),
    removeTask: async (id: string) => pc.did.push(`delete ${id}`),
    updateTask: async (id: string) => pc.did.push(`keep ${id}`),
  }
  return {
    getUnifiedQueueManager: () => store,
    DirectoryListener: class {
      initialize = async () => pc.did.push('cleaner: start')
      stop = note('cleaner: stop')
    },
    TerminalSocketClient: class {
      connect = note('link: connect')
      safeSendToRenderer = note('link: tell the page')
    },
    AutoPrintQueueHandlerV2: class {
      isPaused = true
      printerHealthChecker = null
      constructor(public mainWindow: unknown) {}
      setWebSocketClient = note('handler: link')
      purgeMissingFileTasks = async () => {
        pc.did.push(`purge, ${this.printerHealthChecker ? 'with' : 'without'} the checker`)
        await pc.purge()
      }
      resumeQueue() {
        this.isPaused = false
        pc.did.push('resume')
      }
    },
    PrinterHealthChecker: class {
      start = async () => pc.did.push('patrol: start')
      onTerminalReconnect = note('patrol: link is back')
    },
  }
})

let toldPaused: unknown[]
function openWindow() {
  const send = (channel: string, { isPaused }: { isPaused: boolean }) => {
    if (channel === 'auto-print-queue-updated') toldPaused.push(isPaused)
  }
  const webContents = { isDestroyed: () => false, send }
  shellState.mainWindow = { isDestroyed: () => false, webContents } as unknown as BrowserWindow
  return shellState.mainWindow
}
const handler = () => shellState.autoPrintQueueHandler as { isPaused: boolean }

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  Object.assign(pc, { did: [], interrupted: [] })
  toldPaused = []
  appConfig.auto_retry_failed = 0
  pc.mayPrint.mockResolvedValue(true)
  pc.answer.mockReturnValue(new Promise(() => {}))
  openWindow()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  for (const mock of [pc.answer, pc.purge, pc.mayPrint]) mock.mockReset()
  Object.assign(shellState, { autoPrintQueueHandler: null, directoryListener: null })
  flags.forceQuit = false
})

test('nothing prints before the checker is there and the vanished files are purged', async () => {
  await initializeAutoPrintSystem()
  expect(pc.did).toEqual([
    'store: window',
    'store: identity',
    'cleaner: start',
    'link: connect',
    'link: tell the page',
    'handler: link',
    'purge, with the checker',
    'resume',
    'patrol: start',
  ])
  expect(toldPaused).toEqual([false])
  shellState.terminalSocketClient?.onReconnected?.()
  expect(pc.did.at(-1)).toBe('patrol: link is back')
})

test('a rebuilt window gets the same print queue, and everything else anew', async () => {
  await initializeAutoPrintSystem()
  const { autoPrintQueueHandler, terminalSocketClient, directoryListener } = shellState
  pc.did = []
  const window = openWindow()
  pc.mayPrint.mockResolvedValue(false)
  await initializeAutoPrintSystem()
  expect(shellState.autoPrintQueueHandler).toBe(autoPrintQueueHandler)
  expect(autoPrintQueueHandler?.mainWindow).toBe(window)
  expect(shellState.terminalSocketClient).not.toBe(terminalSocketClient)
  expect(shellState.directoryListener).not.toBe(directoryListener)
  expect(pc.did).toContain('cleaner: stop')
  // It was running and goes on, whatever the cloud says now.
  expect(toldPaused).toEqual([false, false])
})

test.each(['purge', 'mayPrint'] as const)(
  'a start whose window is gone ends at %s',
  async (step) => {
    pc[step].mockImplementation(async () => {
      openWindow()
      return true
    })
    await initializeAutoPrintSystem()
    expect(pc.did.at(-1)).toBe('purge, with the checker')
  },
)

test.each`
  case                                | mayPrint | meanwhile                             | told       | isPaused
  ${'the cloud lets the queue print'} | ${true}  | ${() => {}}                           | ${[false]} | ${false}
  ${'the cloud says no'}              | ${false} | ${() => {}}                           | ${[true]}  | ${true}
  ${'the operator was faster'}        | ${false} | ${() => (handler().isPaused = false)} | ${[]}      | ${false}
  ${'the program is being closed'}    | ${true}  | ${() => (flags.forceQuit = true)}     | ${[]}      | ${true}
`('$case: paused is $isPaused', async ({ mayPrint, meanwhile, told, isPaused }) => {
  pc.mayPrint.mockImplementation(async () => {
    meanwhile()
    return mayPrint
  })
  await initializeAutoPrintSystem()
  expect(handler().isPaused).toBe(isPaused)
  expect(toldPaused).toEqual(told)
})

test('a paused queue stays paused when the operator paused it during the check', async () => {
  await initializeAutoPrintSystem()
  pc.did = []
  openWindow()
  pc.mayPrint.mockImplementation(async () => {
    handler().isPaused = true
    return true
  })
  await initializeAutoPrintSystem()
  expect(pc.did).not.toContain('resume')
})

test.each`
  case                            | answer                                                                | after
  ${'until the operator answers'} | ${() => new Promise((resolve) => setTimeout(resolve, 9000, 0))}       | ${9000}
  ${'until the question fails'}   | ${() => new Promise((_, reject) => setTimeout(reject, 4000, 'gone'))} | ${4000}
  ${'for 30 seconds at most'}     | ${() => new Promise(() => {})}                                        | ${30_000}
`('half-printed orders keep the queue waiting $case', async ({ answer, after }) => {
  pc.interrupted = [
    { id: '1', orderNo: 'A1' },
    { id: '2', orderNo: '', orderSn: 'S2' },
    { id: '3' },
  ]
  pc.answer.mockImplementation(answer)
  await initializeAutoPrintSystem()
  expect(pc.answer).toHaveBeenCalledWith(['A1', 'S2', '3'])
  expect(pc.did.at(-1)).toBe('patrol: start')
  await vi.advanceTimersByTimeAsync(after - 1)
  expect(handler().isPaused).toBe(true)
  await vi.advanceTimersByTimeAsync(1)
  expect(handler().isPaused).toBe(false)
  expect(toldPaused).toEqual([false])
})
