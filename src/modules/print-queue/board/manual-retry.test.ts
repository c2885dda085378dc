import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { answerOf, closeQueue, LASER, openQueue, order, record, START } from '../test-queue'

let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  desk = openQueue()
})
afterEach(closeQueue)

const items = [
  { order_item_id: 1, status: 'completed', print_completed_time: 'then' } as const,
  { order_item_id: 2, status: 'failed', retry_count: 3, error_message: 'jam' } as const,
]
const fresh = {
  status: 'received',
  retry_count: 0,
  error_message: null,
  print_started_time: null,
  print_completed_time: null,
}

test.each([
  [
    'retryAllFailedItems',
    'failed',
    true,
    '任务已加入优先队列进行全部重试',
    '失败任务已全部重试，请稍等',
  ],
  [
    'retryPartialFailedItems',
    'partial',
    false,
    '已重试 1 个失败的打印项',
    '已重试 1 个失败的打印项，请稍等',
  ],
] as const)(
  '%s sends a record back, ahead of what waits',
  async (retry, list, isAll, message, notice) => {
    const { handler, store, told } = desk
    store.syncQueueData([order('old')])
    const kept = { pickup_code_printed: true, totalItems: 2 }
    store.syncRecordsData({ [list]: [record('a', { ...kept, items, stats: {} as never })] })
    expect(await answerOf(handler[retry]('a'))).toEqual({ success: true, message })
    const [task, other] = store.queue
    expect(other?.id).toBe('old')
    expect(JSON.parse(JSON.stringify(task))).toEqual({
      id: 'a',
      targetPrinter: LASER,
      archivedAt: new Date(START).toISOString(),
      ...kept,
      status: 'received',
      items: [isAll ? { ...items[0], ...fresh } : items[0], { ...items[1], ...fresh }],
      manual_retry_priority: true,
      manual_retry_count: 1,
      last_manual_retry_time: new Date(START).toISOString(),
      previousStatus: list === 'failed' ? 'failed' : 'partial_completed',
    })
    expect(store.getRecords()[list]).toEqual([])
    const last = Object.fromEntries(told)
    expect(last['auto-print-queue-updated']).toMatchObject({ queue: [task, other] })
    expect(last['manual-retry-success']).toEqual({ taskId: 'a', message: notice })
  },
)

test('an order is retried by hand three times in all', async () => {
  const { handler, store } = desk
  store.syncRecordsData({ failed: [record('a')] })
  const retries = ['retryAllFailedItems', 'retryPartialFailedItems', 'retryAllFailedItems'] as const
  for (const retry of retries) {
    expect(await answerOf(handler[retry]('a'))).toMatchObject({ success: true })
    const next = retry === 'retryAllFailedItems' ? 'partial' : 'failed'
    const entry = handler._buildArchiveEntry(store.queue[0] ?? { id: '' }, next)
    await answerOf(store.archive(entry, next))
  }
  const refused = { success: false, message: '已达到最大手动重试次数(3次)' }
  expect(await answerOf(handler.retryPartialFailedItems('a'))).toEqual(refused)
  expect(store.getRecords().partial).toHaveLength(1)
})

test('a record in another list is not retried', async () => {
  const { handler, store } = desk
  store.syncRecordsData({ partial: [record('p')], failed: [record('f')] })
  expect(await handler.retryAllFailedItems('p')).toEqual({
    success: false,
    message: '任务不在失败记录中',
  })
  expect(await handler.retryPartialFailedItems('f')).toEqual({
    success: false,
    message: '任务不在部分完成记录中',
  })
})

test('a disk that refuses does not keep a retried order from its printer', async () => {
  const { handler, store, disk } = desk
  store.syncRecordsData({ failed: [record('a')] })
  disk.format({ at: 1, kind: 'fails' })
  const run = vi.fn().mockReturnValue(new Promise(() => {}))
  Object.assign(handler, { isPaused: false, executePrintTaskWithQueue: run })
  expect(await answerOf(handler.retryAllFailedItems('a'))).toMatchObject({ success: true })
  expect(run).toHaveBeenCalledOnce()
})
