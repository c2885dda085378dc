import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../../shared/records/print-task'
import { answerOf, closeQueue, LASER, openQueue, order, record } from '../test-queue'

let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  desk = openQueue()
})
afterEach(closeQueue)

const idsOf = (tasks: PrintTask[]) => tasks.map(({ id }) => id).join()

test('the board shows what waits in the order in which it prints, and what has ended', () => {
  const { handler, store } = desk
  store.syncQueueData([
    order('printing', { status: 'processing' }),
    order('bare', { status: undefined }),
    order('new'),
    order('left over', { status: 'failed' }),
    order('retried', { manual_retry_priority: true }),
  ])
  store.syncRecordsData({ success: [record('s')], failed: [record('f'), record('g')] })
  handler._heldTasks.hold(LASER, { id: 'printing' })
  const { received, completed, partialCompleted, failed, ...rest } = handler.getQueueStatusV2()
  expect([received, completed, partialCompleted, failed].map(idsOf)).toEqual([
    'retried,printing,new',
    's',
    '',
    'f,g',
  ])
  expect(rest).toEqual({
    total: { received: 3, completed: 1, partialCompleted: 0, failed: 2, total: 6 },
    isPaused: true,
    currentlyPrintingTask: { id: 'printing' },
  })
})

test('records come by the name of their list, and all together by any other', () => {
  const { handler, store } = desk
  store.syncRecordsData({ partial: [record('p')] })
  expect(handler.getPrintRecords('partial')).toMatchObject([{ id: 'p' }])
  expect(handler.getPrintRecords('received')).toMatchObject({ partial: [{ id: 'p' }], failed: [] })
})

test('a store that cannot be read gives empty answers', () => {
  const { handler, store } = desk
  vi.spyOn(store, 'getRecords').mockImplementation(() => {
    throw new Error('damaged')
  })
  vi.spyOn(store, 'getQueueData').mockReturnValue({} as never)
  expect(handler.getQueueStatusV2()).toMatchObject({
    received: [],
    total: { total: 0 },
    isPaused: true,
  })
  expect(handler.getPrintRecords('failed')).toEqual([])
  expect(handler.getPrintRecords()).toEqual({
    success: [],
    partial: [],
    failed: [],
    lastUpdated: null,
  })
})

const WAITING = 'waiting,bare,printing'
test.each<[type: string, lists: string[], queue: string, counts?: number[]]>([
  ['all', ['', '', ''], `${WAITING},held`, [1, 1, 2]],
  ['success', ['', 'p', 'f,g'], `${WAITING},half,failed,held`, [1, 0, 0]],
  ['partial', ['s', '', 'f,g'], `${WAITING},done,failed,held`, [0, 1, 0]],
  ['failed', ['s', 'p', ''], `${WAITING},done,half,held`, [0, 0, 2]],
  ['received', ['s', 'p', 'f,g'], 'bare,printing,done,half,failed,held'],
  ['anything', ['s', 'p', 'f,g'], `${WAITING},done,half,failed,held`],
])('clearing "%s" takes only what it names', async (type, lists, queue, counts) => {
  const { handler, store, logger } = desk
  store.syncQueueData([
    order('waiting'),
    order('bare', { status: undefined }),
    order('printing', { status: 'processing' }),
    order('done', { status: 'completed' }),
    order('half', { status: 'partial_completed' }),
    order('failed', { status: 'failed' }),
    order('held', { status: 'failed' }),
  ])
  handler._heldTasks.hold(LASER, { id: 'held' })
  store.syncRecordsData({
    success: [record('s', { order_id: 1 })],
    partial: [record('p', { order_id: 2 })],
    failed: [record('f', { order_id: 3 }), record('g')],
  })
  expect(await answerOf(handler.clearRecords(type))).toEqual({
    success: true,
    message: `已清空 ${type} 记录`,
  })
  const { success, partial, failed } = store.getRecords()
  expect([success, partial, failed].map(idsOf)).toEqual(lists)
  expect(idsOf([...store.queue])).toBe(queue)
  if (!counts) return expect(logger.info).not.toHaveBeenCalled()
  const orders = [1, 2, 3].filter((_id, index) => counts[index])
  expect(logger.info).toHaveBeenCalledWith('records_cleared', {
    type,
    success_count: counts[0],
    partial_count: counts[1],
    failed_count: counts[2],
    detail: `用户清空历史记录，订单号：${orders.join('、')}`,
  })
})
