import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OrderItem } from '../../shared/records/print-task'
import { closeQueue, openQueue, order, START } from './test-queue'

const now = new Date(START).toISOString()
const task = order('t')
let desk: ReturnType<typeof openQueue>
/** What the cloud was told, with the item as it was at that moment. */
let reports: unknown[]
beforeEach(() => {
  desk = openQueue()
  reports = []
  vi.spyOn(desk.handler, 'updateOrderItemStatusViaApi').mockImplementation(
    async (item, _task, status, message) => {
      if (item.product_sn === 'faulty') throw new Error('no such item')
      reports.push([item.order_item_id, status, message, item.error_type])
      return null
    },
  )
})
afterEach(closeQueue)

const items = (): OrderItem[] => [
  { order_item_id: 1, error_type: 'print_error', print_completed_time: 'earlier' },
  { order_item_id: 2, product_sn: 'faulty' },
  { order_item_id: 3 },
]
const events = () =>
  desk.told.map(([, event]) => {
    const { order_item_id, event_type } = event as Record<string, unknown>
    return [order_item_id, event_type]
  })
const complaints = () => vi.mocked(desk.logger.error).mock.calls.map(([, entry]) => entry?.message)

test('items with bad files fail one after the other, and a faulty one stops nobody', async () => {
  const errors = items().map((orderItem, itemIndex) => ({
    ...{ orderItem, itemIndex, errorCode: `E${itemIndex}`, errorMessage: `${itemIndex} is bad` },
    detectedAt: now,
  }))
  expect(await desk.handler._reportFileErrorsToBackend(errors, task)).toEqual({
    successCount: 2,
    failCount: 1,
    results: [
      { order_item_id: 1, success: true, errorCode: 'E0' },
      { order_item_id: 2, success: false, error: 'no such item' },
      { order_item_id: 3, success: true, errorCode: 'E2' },
    ],
  })
  expect(reports).toEqual([
    [1, 'failed', '0 is bad', 'order_related'],
    [3, 'failed', '2 is bad', 'order_related'],
  ])
  expect(errors[0]?.orderItem).toMatchObject({ status: 'failed', print_completed_time: now })
  expect(events()).toEqual([
    [1, 'item_failed'],
    [3, 'item_failed'],
  ])
  const text = '[AutoPrintQueueHandlerV2] [错误上报] 订单项 2 错误上报失败： no such item'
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
    '[AutoPrintQueueHandlerV2] [批量错误上报] 订单项 2 打印失败上报失败： no such item',
    '[AutoPrintQueueHandlerV2] [批量状态更新] 订单项 2 状态更新失败： no such item',
  ])
})
