import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OrderItem } from '../../../shared/records/print-task'
import { closeQueue, LASER, openQueue, order, START } from '../test-queue'

const now = new Date(START).toISOString()
const task = order('t')
let desk: ReturnType<typeof openQueue>
/** What the cloud was told, with the item as it was at that moment. */
let reports: unknown[]
beforeEach(() => {
  desk = openQueue()
  reports = []
  // The task's run goes on; the cloud never answers.
  desk.store.syncQueueData([task])
  desk.handler._heldTasks.hold(LASER, task)
  vi.spyOn(desk.handler, 'updateOrderItemStatusViaApi').mockImplementation(
    (item, _task, status, message) => {
      reports.push([item.order_item_id, status, message, item.error_type])
      return new Promise(() => {})
    },
  )
})
afterEach(closeQueue)

const items = (): OrderItem[] => [
  { order_item_id: 1, error_type: 'print_error', print_completed_time: 'earlier' },
  undefined as unknown as OrderItem,
  { order_item_id: 3 },
]
const events = () =>
  desk.told.flatMap(([channel, event]) => {
    const { order_item_id, event_type } = event as Record<string, unknown>
    return channel === 'print-order-item-status-changed' ? [[order_item_id, event_type]] : []
  })
const complaints = () => vi.mocked(desk.logger.error).mock.calls.map(([, entry]) => entry?.message)

test('items with bad files fail, a faulty one stops nobody, and nobody waits for the cloud', async () => {
  const errors = items().map((orderItem, itemIndex) => ({
    ...{ orderItem, itemIndex, errorCode: `E${itemIndex}`, errorMessage: `${itemIndex} is bad` },
    detectedAt: now,
  }))
  expect(await desk.handler._reportFileErrorsToBackend(errors, task)).toEqual({
    successCount: 2,
    failCount: 1,
    results: [
      { order_item_id: 1, success: true, errorCode: 'E0' },
      { order_item_id: undefined, success: false, error: '没有订单项' },
      { order_item_id: 3, success: true, errorCode: 'E2' },
    ],
  })
  // Not before it is on disk.
  expect(reports).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(reports).toEqual([
    [1, 'failed', '0 is bad', 'order_related'],
    [3, 'failed', '2 is bad', 'order_related'],
  ])
  expect(errors[0]?.orderItem).toMatchObject({ status: 'failed', print_completed_time: now })
  expect(events()).toEqual([
    [1, 'item_failed'],
    [3, 'item_failed'],
  ])
  const text = '[AutoPrintQueueHandlerV2] [错误上报] 订单项 错误上报失败： 没有订单项'
  expect(complaints()).toEqual([text])
})

test('the items of a merged job share its end', async () => {
  const jobs = items().map((orderItem) => ({ orderItem }))
  const counts = { successCount: 2, failCount: 1 }
  expect(await desk.handler._reportPrintErrorsBatch(jobs, task, '')).toEqual(counts)
  expect(await desk.handler._updateMergedItemsStatusBatch(jobs, task)).toEqual(counts)
  expect(reports).toEqual([
    [1, 'failed', '打印失败', 'printer_related'],
    [3, 'failed', '打印失败', 'printer_related'],
    [1, 'completed', undefined, 'printer_related'],
    [3, 'completed', undefined, 'printer_related'],
  ])
  expect(complaints()).toEqual([
    '[AutoPrintQueueHandlerV2] [批量错误上报] 订单项 打印失败上报失败： 没有订单项',
    '[AutoPrintQueueHandlerV2] [批量状态更新] 订单项 状态更新失败： 没有订单项',
  ])
})
