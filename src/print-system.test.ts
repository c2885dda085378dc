import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flags } from './main/closing/exit-flag'
import { appConfig } from './main/settings/config'
import { initializeAutoPrintSystem } from './print-system'
import { shellState } from './shell-state'

/** What the stand-ins were asked to do, in order, and what they answer. */
const pc = vi.hoisted(() => ({
  did: [] as string[],
  interrupted: [] as { id: string; orderNo?: string; orderSn?: string }[],
  /** how often the store still finds its file held by another program */
  held: 0,
  printing: '',
  handedOver: '',
  duringRecovery: () => {},
  answer: vi.fn(),
  purge: vi.fn(),
  mayPrint: vi.fn(),
}))

vi.mock('./main/settings/device-id', () => ({ getDeviceUniqueId: async () => 'device' }))
vi.mock('./main/closing/task-recovery', () => ({ showTaskRecoveryDialog: pc.answer }))
vi.mock('./queue-auto-start', () => ({ checkQueueAutoStartCondition: pc.mayPrint }))
vi.mock('./business-modules', () => {
  const note = (what: string) => () => pc.did.push(what)
  const store = {
    setMainWindow: note('store: window'),
    setIdentity: note('store: identity'),
    async syncOfflineTasks(isBeingPrinted: (task: { id: string }) => boolean) {
      pc.duringRecovery()
      if (pc.held-- > 0) return { success: false, error: 'EBUSY' }
      const resetTasksInfo = pc.interrupted.filter((task) => !isBeingPrinted(task))
      return { success: true, resetTasksInfo }
    },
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
      hasRun = false
      printerHealthChecker = null
      constructor(public mainWindow: unknown) {}
      setWebSocketClient = note('handler: link')
      _isTaskBeingExecuted = (id: string) => id === pc.printing
      purgeMissingFileTasks = async () => {
        pc.did.push(`purge, ${this.printerHealthChecker ? 'with' : 'without'} the checker`)
        await pc.purge()
      }
      followHandedOver = async (interrupted: { id: string }[]) =>
        interrupted.filter(({ id }) => id !== pc.handedOver)
      endForceFinalized = async () => {}
      endInterruption = async (id: string, isWanted: boolean) =>
        void pc.did.push(`${isWanted ? 'keep' : 'delete'} ${id}`)
      startAllPrinterQueues = note('wake the printers')
      resumeQueue() {
        this.isPaused = false
        this.hasRun = true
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
  Object.assign(pc, { did: [], interrupted: [], held: 0, printing: '', handedOver: '' })
  pc.duringRecovery = () => {}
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

test('a pause outlasts the crash of the page', async () => {
  await initializeAutoPrintSystem()
  handler().isPaused = true
  openWindow()
  await initializeAutoPrintSystem()
  expect(handler().isPaused).toBe(true)
  expect(toldPaused).toEqual([false, true])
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

const INTERRUPTED = [
  { id: '1', orderNo: 'A1' },
  { id: '2', orderNo: '', orderSn: 'S2' },
  { id: '3' },
]

test('half-printed orders keep the queue waiting until the operator has answered', async () => {
  pc.interrupted = INTERRUPTED
  pc.answer.mockReturnValue(new Promise((resolve) => setTimeout(resolve, 31_000, 0)))
  await initializeAutoPrintSystem()
  expect(pc.answer).toHaveBeenCalledWith(['A1', 'S2', '3'])
  expect(pc.did.at(-1)).toBe('patrol: start')
  await vi.advanceTimersByTimeAsync(30_999)
  expect(handler().isPaused).toBe(true)
  await vi.advanceTimersByTimeAsync(1)
  expect(pc.did.slice(-4)).toEqual(['delete 1', 'delete 2', 'delete 3', 'resume'])
  expect(toldPaused).toEqual([false])
})

test('printers that run pass over a half-printed order, and are sent for it after the answer', async () => {
  await initializeAutoPrintSystem()
  openWindow()
  pc.interrupted = INTERRUPTED
  pc.answer.mockReturnValue(new Promise((resolve) => setTimeout(resolve, 9000, 1)))
  await initializeAutoPrintSystem()
  await vi.advanceTimersByTimeAsync(8999)
  expect(pc.did).not.toContain('wake the printers')
  await vi.advanceTimersByTimeAsync(1)
  expect(pc.did.slice(-4)).toEqual(['keep 1', 'keep 2', 'keep 3', 'wake the printers'])
})

test('a question that ended with its window is asked by the next one, and nothing prints before', async () => {
  pc.interrupted = INTERRUPTED
  let closeDialog = (_answer: null) => {}
  pc.answer.mockReturnValueOnce(new Promise((resolve) => (closeDialog = resolve)))
  await initializeAutoPrintSystem()
  openWindow()
  closeDialog(null)
  pc.answer.mockReturnValue(new Promise((resolve) => setTimeout(resolve, 9000, 1)))
  await initializeAutoPrintSystem()
  await vi.advanceTimersByTimeAsync(8999)
  expect([pc.answer.mock.calls.length, handler().isPaused]).toEqual([2, true])
  await vi.advanceTimersByTimeAsync(1)
  expect(pc.did.slice(-4)).toEqual(['keep 1', 'keep 2', 'keep 3', 'resume'])
})

test.each([0, 1])(
  'a start whose window is gone leaves the question to the next one, after %i looks in vain',
  async (held) => {
    const duringRecovery = () => void (pc.held < 1 && openWindow())
    Object.assign(pc, { interrupted: INTERRUPTED, held, duringRecovery })
    await initializeAutoPrintSystem()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(pc.answer).not.toHaveBeenCalled()
  },
)

test('the order that goes on printing behind a rebuilt window is not asked about', async () => {
  await initializeAutoPrintSystem()
  openWindow()
  Object.assign(pc, { interrupted: INTERRUPTED, printing: '2' })
  await initializeAutoPrintSystem()
  expect(pc.answer).toHaveBeenCalledWith(['A1', '3'])
})

test('nobody is asked about an order that Windows prints by itself, nor waits for it', async () => {
  Object.assign(pc, { interrupted: INTERRUPTED, handedOver: '2' })
  await initializeAutoPrintSystem()
  expect(pc.answer).toHaveBeenCalledWith(['A1', '3'])
  openWindow()
  Object.assign(pc, { interrupted: INTERRUPTED.slice(1, 2) })
  await initializeAutoPrintSystem()
  expect(pc.answer).toHaveBeenCalledOnce()
  expect(handler().isPaused).toBe(false)
})

test('while another program holds the queue file, everything starts but the printing', async () => {
  Object.assign(pc, { interrupted: INTERRUPTED, held: 3 })
  pc.answer.mockResolvedValue(1)
  await initializeAutoPrintSystem()
  expect(pc.did.at(-1)).toBe('patrol: start')
  expect(pc.answer).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(14_999)
  expect(handler().isPaused).toBe(true)
  await vi.advanceTimersByTimeAsync(1)
  expect(pc.did.slice(-4)).toEqual(['keep 1', 'keep 2', 'keep 3', 'resume'])
})
