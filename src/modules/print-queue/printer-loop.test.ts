import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { checkProcessingPrintTasks } from '../../main/closing/processing-tasks'
import type { PrintTask } from '../../shared/records/print-task'
import { getLocalLogger } from '../base/local-logger'
import type { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import type { MemoryDisk } from '../test-tools/memory-disk'
import type { UnifiedQueueManager } from '../unified-queue-manager'
import { HandOver } from './jobs/hand-over'
import { PrintRun } from './print-run'
import { answerOf, closeQueue, LASER, openQueue, order, record, START } from './test-queue'
import type { TaskExecutionResult } from './types'

const PHOTO = 'Photo Corner'

let disk: MemoryDisk
let handler: AutoPrintQueueHandlerV2
let store: UnifiedQueueManager
/** what was printed, at which second */
let printed: string[]
/** what a run takes and how it ends; by default it prints for a second and archives the task */
let run: (task: PrintTask) => Promise<TaskExecutionResult>
/** for the breaker and the shopkeeper */
let counted: string[]

beforeEach(() => {
  ;({ disk, handler, store } = openQueue())
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  printed = []
  counted = []
  run = printAndArchive
  Object.assign(handler, {
    executePrintTaskWithQueue: async (_index: number, task: PrintTask) => {
      printed.push(`${task.id} ${Math.round((Date.now() - START) / 100) / 10}`)
      return run(task)
    },
    notifyCurrentProcessingTask: async () => void counted.push('nothing prints'),
    _recordPrintSuccess: () => counted.push('success'),
    _recordPrintFailure: (_printer: string, type: string) => counted.push(type),
    _triggerPrinterAlert: (_printer: string, type: string) => counted.push(`${type} alert`),
  })
})
afterEach(closeQueue)

const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const wind = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const queued = () => store.queue.map(({ id, status }) => `${id} ${status}`)

async function printAndArchive(task: PrintTask): Promise<TaskExecutionResult> {
  await after(1000)
  await store.archive(task, 'success')
  return { success: true, taskRemoved: true }
}

test('each printer prints its tasks one after the other, all printers at once', async () => {
  store.syncQueueData([
    order('a'),
    order('b'),
    order('p', { target_printer: null, targetPrinter: PHOTO }),
    order('interrupted', { status: 'processing' }),
    order('retried', { manual_retry_priority: true }),
    order('lost', { target_printer: LASER.toLowerCase(), status: 'failed' }),
  ])
  handler.start()
  await wind(500)
  expect(handler.pauseQueue().processingTasks.map(({ id }) => id)).toEqual(['interrupted', 'p'])
  handler.start()
  await wind(10_000)
  expect(printed).toEqual(['interrupted 0', 'p 0', 'retried 1.6', 'a 3.1', 'b 4.6'])
  expect(queued()).toEqual(['lost failed'])
})

test.each<{
  outcome: string
  ends: Partial<TaskExecutionResult> | Error
  counts: string[]
  /** when it comes again */
  next: number
}>([
  { outcome: 'a success', ends: { success: true }, counts: ['success'], next: 0.6 },
  {
    outcome: "the printer's fault",
    ends: { errorType: 'printer_related' },
    counts: ['printer_related', 'printer_related alert'],
    next: 0.6,
  },
  { outcome: 'no reason', ends: {}, counts: ['unknown', 'unknown alert'], next: 0.6 },
  {
    outcome: 'a question without an answer',
    ends: { needsRetry: true, errorType: 'probe_failed' },
    counts: [],
    next: 5.1,
  },
  {
    outcome: 'an exception',
    ends: new Error('no lock'),
    counts: ['exception', 'exception alert'],
    next: 0.6,
  },
])('a run that ends with $outcome is counted, kept and left behind', async (row) => {
  run = async (task) => {
    if (task.id !== 'a' || printed.length > 1) return printAndArchive(task)
    task.items = [{ status: 'failed' }]
    // The program's page crashed meanwhile.
    await store.updateTask('a', { status: 'received', wasProcessing: false })
    if (row.ends instanceof Error) throw row.ends
    return { success: false, ...row.ends }
  }
  store.syncQueueData([order('a')])
  handler.start()
  await wind(400)
  expect(counted).toEqual([...row.counts, 'nothing prints'])
  expect(store.queue).toMatchObject([{ status: 'received', items: [{ status: 'failed' }] }])
  expect(handler._isTaskBeingExecuted('a')).toBe(false)
  await wind(6000)
  expect(printed).toEqual(['a 0', `a ${row.next}`])
})

test('an order that waits for its printer stops counting as being printed, until the printer gets it', async () => {
  let hasPrinter = false
  run = async (task) => {
    const document = new HandOver(handler, new PrintRun(task, handler.readQueueFile(), LASER), [])
    if (hasPrinter) await document.begins('a.pdf', null)
    await after(5000)
    return { success: false, needsRetry: true }
  }
  const isPrinting = async () => (await checkProcessingPrintTasks()).hasProcessingTasks
  store.syncQueueData([order('a')])
  handler.start()
  await wind(29 * 60_000)
  expect(await isPrinting()).toBe(true)
  await wind(60_000)
  expect(await isPrinting()).toBe(false)
  hasPrinter = true
  await wind(10_000)
  expect(await isPrinting()).toBe(true)
})

test('a task that was deleted while it printed stays away', async () => {
  run = async () => {
    await store.removeTask('a', { allowProcessing: true })
    return { success: false }
  }
  store.syncQueueData([order('a')])
  handler.start()
  await wind(10_000)
  expect(queued()).toEqual([])
})

test('an archived task that has come back meanwhile prints again', async () => {
  run = async (task) => {
    await store.archive(task, 'failed')
    if (printed.length === 1) await store.requeue('a', 'failed', { status: 'received' })
    return { success: false, taskRemoved: true }
  }
  store.syncQueueData([order('a')])
  handler.start()
  await wind(10_000)
  expect(printed).toHaveLength(2)
})

describe('a task whose job is followed in the background', () => {
  let confirm: (end: Partial<TaskExecutionResult> | Error) => void
  beforeEach(() => {
    run = async (task) => {
      if (task.id !== 'a' || printed.length > 2) return printAndArchive(task)
      const confirmPromise = new Promise<TaskExecutionResult>((resolve, reject) => {
        confirm = (end) =>
          end instanceof Error ? reject(end) : resolve({ success: false, ...end })
      })
      return { success: true, backgroundConfirm: true, submitEntered: true, confirmPromise }
    }
    store.syncQueueData([order('a'), order('b')])
    handler.start()
  })

  test("lets the next one go ahead, and is nobody else's until it is settled", async () => {
    await wind(10_000)
    expect(printed).toEqual(['a 0', 'b 0.2'])
    expect(handler.getQueueStatus().currentlyPrintingTask?.id).toBe('a')
    expect(await handler.deleteQueueTask('a', 'received')).toEqual({
      success: false,
      message: '任务正在打印中，无法删除',
    })
    await handler.startAllPrinterQueues()
    await wind(10_000)
    expect(printed).toHaveLength(2)
    expect(counted).toEqual(['success'])
  })

  test.each<[end: string, result: Partial<TaskExecutionResult> | Error, isPrintedAgain: boolean]>([
    ['is left with something to print', { success: true, taskRemoved: false }, true],
    ['failed, and has come back from the records', { taskRemoved: true }, true],
    ['met a fault, and could print for ever', {}, false],
    ['was lost sight of', new Error('gone'), false],
  ])('when it %s', async (_end, result, isPrintedAgain) => {
    await wind(10_000)
    confirm(result)
    await wind(10_000)
    expect(printed.slice(2)).toEqual(isPrintedAgain ? ['a 10'] : [])
    expect(handler._isTaskBeingExecuted('a')).toBe(false)
    expect(counted).toContain('nothing prints')
  })
})

describe('the disk refuses', () => {
  test('to note that a task prints: it waits', async () => {
    store.syncQueueData([order('a')])
    disk.format({ at: 1, kind: 'fails' })
    handler.start()
    await wind(4900)
    expect(printed).toEqual([])
    expect(handler._isTaskBeingExecuted('a')).toBe(false)
    await wind(1000)
    expect(printed).toEqual(['a 5'])
  })
})

test('a run can look at the whole queue, and changes nothing there', async () => {
  store.syncQueueData([order('a'), order('b')])
  const taken = await answerOf(handler.acquireNextTask(LASER))
  expect(taken?.queueData.queue[taken.taskIndex]).toEqual(taken?.task)
  taken?.queueData.queue.splice(0)
  expect(queued()).toEqual(['a processing', 'b received'])
})

test('a queued task that is in the records, too, does not print again', async () => {
  store.syncQueueData([order('a'), order('b')])
  store.syncRecordsData({ success: [{ id: 'a', archivedAt: new Date(START).toISOString() }] })
  handler.start()
  await wind(10_000)
  expect(printed).toEqual(['b 0'])
  expect(queued()).toEqual([])
})

describe('a printer whose breaker refuses', () => {
  let refuses: boolean
  beforeEach(() => {
    refuses = true
    vi.spyOn(handler, '_canSendToPrinter').mockImplementation(() => ({
      canSend: !refuses,
      reason: refuses ? 'circuit_open' : 'normal',
    }))
  })
  const runs = () => handler.printerProcessingStates.get(LASER)

  test('is left alone when nothing waits for it', async () => {
    store.syncQueueData([order('a', { status: 'failed' })])
    handler.start()
    await wind(9999)
    expect(runs()).toBe(true)
    await wind(1)
    expect(runs()).toBe(false)
    const message = `[AutoPrintQueueHandlerV2] 打印机"${LASER}"熔断等待中，队列已无待处理任务，退出本轮循环`
    expect(getLocalLogger().info).toHaveBeenCalledWith('gate_probe', { message })
  })

  test('is asked every five seconds while something waits', async () => {
    store.syncQueueData([order('a')])
    handler.start()
    await wind(61_000)
    refuses = false
    await wind(10_000)
    expect(printed).toEqual(['a 65'])
  })

  test('gets its tasks all the same while it is watched, so that they are refused', async () => {
    vi.spyOn(handler, '_isAbnormalMonitorActive').mockReturnValue(true)
    store.syncQueueData([order('a')])
    handler.start()
    await wind(100)
    expect(printed).toEqual(['a 0'])
  })
})

test('a pause ends the printing after the task in hand; a resume before that changes nothing', async () => {
  store.syncQueueData([order('a'), order('b'), order('c')])
  handler.start()
  await wind(500)
  handler.pause()
  handler.resumeQueue()
  await wind(1500)
  handler.pauseQueue()
  await wind(10_000)
  expect(printed).toEqual(['a 0', 'b 1.6'])
  expect(handler.printerProcessingStates.get(LASER)).toBe(false)
  handler.resumeQueue()
  await wind(10_000)
  expect(printed[2]).toBe('c 12')
})

test('an interrupted task waits for the answer of the operator, and no longer', async () => {
  store.syncQueueData([order('a', { wasProcessing: true }), order('b')])
  handler.start()
  await wind(5000)
  expect(printed).toEqual(['b 0'])
  void store.updateTask('a', { wasProcessing: false })
  handler.start()
  await wind(1000)
  expect(printed).toEqual(['b 0', 'a 5'])
})

describe("a task that comes at the moment when its printer's loop ends", () => {
  /** Each makes task x printable and says so. */
  const ways: Record<string, () => unknown> = {
    'a new order': async () => {
      await store.addTask(order('x'))
      if (!handler.getQueueStatus().isPaused) await handler.startAllPrinterQueues()
    },
    'a retry by hand': () => handler.retryAllFailedItems('x'),
    'a retry of the failed part': () => handler.retryPartialFailedItems('x'),
    'a retry by the clock': () => handler._scanAndRetryFailed(),
    'a recovered printer': () => handler._reviveFailedTasksForPrinter(LASER),
    'a resumed queue': () => {
      handler.pause()
      void store.addTask(order('x'))
      handler.resumeQueue()
    },
    'a confirmation that leaves something': () => endConfirmation(),
  }
  let endConfirmation = () => {}

  test.each(Object.entries(ways))('%s', async (name, wake) => {
    run = async (task) => {
      if (task.id !== 'x' || printed.length > 1) return printAndArchive(task)
      const confirmPromise = new Promise<TaskExecutionResult>((resolve) => {
        endConfirmation = () => resolve({ success: true })
      })
      return { success: true, backgroundConfirm: true, confirmPromise }
    }
    const isFollowed = name.startsWith('a confirmation')
    const begin = async () => {
      endConfirmation()
      await wind(60_000)
      Object.assign(handler, { isPaused: true })
      await wind(60_000)
      printed = []
      store.syncQueueData([order(isFollowed ? 'x' : 'first')])
      const list = name.includes('part') ? 'partial' : 'failed'
      store.syncRecordsData(/retry|recovered/.test(name) ? { [list]: [record('x')] } : {})
      handler._autoRetryCounts.clear()
      handler.start()
    }
    await begin()
    let lastsFor = 0
    while (handler.printerProcessingStates.get(LASER)) {
      await wind(1)
      lastsFor++
    }
    for (let wait = 0; wait < 40; wait++) {
      await begin()
      await wind(lastsFor - 1)
      // The loop's last timer fires; then so many steps of other work come first.
      vi.advanceTimersByTime(1)
      for (let step = 0; step < wait; step++) await null
      void wake()
      await wind(4000)
      expect(printed.length, `after ${wait} steps`).toBe(2)
    }
  })
})
