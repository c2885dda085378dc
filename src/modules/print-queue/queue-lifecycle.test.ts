import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AbnormalPrinterMonitor } from './printer-gate/abnormal-printer-monitor'
import { answerOf, closeQueue, LASER, openQueue, order, record } from './test-queue'

let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  desk = openQueue()
})
afterEach(closeQueue)

test('the operator reads what a switch has done, and what prints on', () => {
  const { handler } = desk
  vi.spyOn(handler, 'startAllPrinterQueues').mockResolvedValue()
  expect(handler.hasRun).toBe(false)
  expect(handler.start()).toEqual({ success: true, message: '队列已启动' })
  expect(handler.hasRun).toBe(true)
  expect(handler.resumeQueue()).toEqual({ success: true, message: '队列已恢复' })
  handler._heldTasks.hold('a', { id: '1', order_no: 'N1', orderNo: 'older' })
  handler._heldTasks.hold('b', { id: '2', orderNo: 'older' })
  const processingTasks = [
    { id: '1', orderNo: 'N1', printerName: 'a' },
    { id: '2', orderNo: 'older', printerName: 'b' },
  ]
  const paused = { success: true, message: '队列已暂停' }
  expect(handler.pauseQueue()).toEqual({ ...paused, processingTasks, hasProcessingTasks: true })
  void handler.onAppWillQuit()
  void handler.onAppWillQuit()
  expect(handler.pauseQueue()).toEqual({
    ...paused,
    processingTasks: [],
    hasProcessingTasks: false,
  })
  // Its pages still come out.
  expect(handler._isTaskBeingExecuted('1')).toBe(true)
})

test('nothing begins any more, or goes on, while the program ends', async () => {
  const { handler, store } = desk
  const getPrinterStatusFastUncached = () => new Promise<never>(() => {})
  handler._abnormalMonitor = new AbnormalPrinterMonitor({
    probes: { getPrinterStatusFastUncached } as never,
  })
  handler._abnormalMonitor.start(LASER)
  const run = vi.spyOn(handler, 'executePrintTaskWithQueue')
  store.syncQueueData([order('a')])
  await handler.onAppWillQuit()
  handler.resumeQueue()
  await answerOf(Promise.resolve())
  expect(run).not.toHaveBeenCalled()
  expect(handler._isAbnormalMonitorActive(LASER)).toBe(false)
})

test('the status counts the queue, without what is in the records already', () => {
  const { handler, store } = desk
  store.syncQueueData([
    order('a'),
    order('b', { status: undefined }),
    order('c', { status: 'processing' }),
    order('d', { status: 'completed' }),
    order('e', { status: 'failed' }),
  ])
  const status = { isPaused: true, received: 2, processing: 1, currentlyPrintingTask: null }
  expect(handler.getQueueStatus()).toEqual({ ...status, total: 5, completed: 1, failed: 1 })
  store.syncRecordsData({ failed: [record('e')] })
  expect(handler.getQueueStatus()).toEqual({ ...status, total: 3, completed: 0, failed: 0 })
})

test("the order link's view of a task follows, and the cloud hears nothing of it", async () => {
  const { handler, store, logger } = desk
  expect(handler.syncMemoryQueue('a')).toBe(false)
  handler.setWebSocketClient({ queueManager: store, printQueue: [] } as never)
  store.syncQueueData([order('a', { status: 'processing' }), order('b')])
  const removed = vi.spyOn(store, 'removeTask')
  expect(handler.syncMemoryQueue('a')).toBe(true)
  expect(removed).toHaveBeenCalledWith('a', { skipAbandon: true, allowProcessing: true })
  expect(handler.syncTaskToMemoryQueue('b', { printed_items: 2 })).toBe(true)
  expect(handler.syncTaskToMemoryQueue('gone', {})).toBe(true)
  await answerOf(Promise.resolve())
  expect(store.queue).toMatchObject([{ id: 'b', printed_items: 2 }])
  expect(logger.error).not.toHaveBeenCalled()
  removed.mockRejectedValue(new Error('disk full'))
  handler.syncMemoryQueue('b')
  await answerOf(Promise.resolve())
  const message = '[AutoPrintQueueHandlerV2] 同步内存队列失败: disk full'
  expect(logger.error).toHaveBeenCalledWith('queue_io_error', { message })
})
