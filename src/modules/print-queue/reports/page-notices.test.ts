import { afterEach, beforeEach, expect, test } from 'vitest'
import { answerOf, closeQueue, openQueue, order, START } from '../test-queue'

const timestamp = new Date(START).toISOString()
let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  desk = openQueue()
})
afterEach(closeQueue)

test('a starting task and its first waiting item are marked as printing, then nothing prints', async () => {
  const { handler, store, told, disk } = desk
  const items = (['completed', 'received', 'received'] as const).map((status) => ({ status }))
  store.syncQueueData([order('a', { items }), order('b')])
  await answerOf(handler.notifyCurrentProcessingTask('a'))
  const [first, second] = store.queue
  expect([first?.status, second?.status]).toEqual(['processing', 'received'])
  expect(first?.items?.map(({ status }) => status)).toEqual(['completed', 'processing', 'received'])
  expect(told).toMatchObject([
    ['auto-print-queue-updated', { queue: store.queue }],
    ['current-processing-task-updated', { taskId: 'a' }],
  ])
  const { steps } = disk
  await answerOf(handler.notifyCurrentProcessingTask(null))
  expect(told.slice(2)).toMatchObject([
    ['current-processing-task-updated', { taskId: null }],
    ['auto-print-queue-updated', { queue: store.queue }],
  ])
  handler.mainWindow = null
  await answerOf(handler.notifyCurrentProcessingTask('b'))
  expect([second?.status, told.length, disk.steps]).toEqual(['received', 4, steps])
})

test('the page is told how an item fares', () => {
  const task = { id: 't', order_id: '12_3' }
  const item = { order_item_id: 1, product_name: '论文', status: 'failed', retry_count: 2 } as const
  desk.handler.notifyOrderItemStatusChanged(task, item, 'item_failed')
  const event = {
    ...{ task_id: 't', order_id: '12_3', order_item_id: 1, file_name: '论文', status: 'failed' },
    ...{ retry_count: 2, event_type: 'item_failed', timestamp },
  }
  expect(desk.told).toEqual([['print-order-item-status-changed', event]])
})
