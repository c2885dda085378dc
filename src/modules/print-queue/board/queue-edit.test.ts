import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../../shared/records/print-task'
import { getOrderAbandon } from '../../order/order-abandon'
import { answerOf, closeQueue, LASER, openQueue, order, record } from '../test-queue'

let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  desk = openQueue()
  vi.spyOn(getOrderAbandon(), 'flushPending').mockResolvedValue()
})
afterEach(closeQueue)

describe('to the top', () => {
  test('of several tasks the last one moved goes first, after a retried one', async () => {
    const { handler, store, told } = desk
    const retried = order('r', { manual_retry_priority: true })
    store.syncQueueData([order('a'), order('b'), retried, order('c', { status: undefined })])
    for (const id of ['b', 'c']) {
      expect(await answerOf(handler.moveTaskToTop(id))).toEqual({
        success: true,
        message: '任务已置顶',
      })
    }
    expect(told.at(-1)).toEqual(['task-moved-to-top', { taskId: 'c', message: '任务已置顶' }])
    const next = async () => (await answerOf(handler.acquireNextTask(LASER)))?.task.id
    expect([await next(), await next(), await next(), await next()]).toEqual(['r', 'c', 'b', 'a'])
  })

  test.each([
    ['gone', '任务不在队列中'],
    ['printing', '只有未进入处理中的待打印任务可以置顶'],
    ['ended', '只有未进入处理中的待打印任务可以置顶'],
  ])('not a task that is %s', async (id, message) => {
    const { handler, store } = desk
    store.syncQueueData([
      order('printing', { status: 'processing' }),
      order('ended', { status: 'failed' }),
    ])
    expect(await handler.moveTaskToTop(id)).toEqual({ success: false, message })
  })
})

describe('deleting', () => {
  test.each<[what: string, task: Partial<PrintTask>, sn: string, printer: string]>([
    ['a waiting task', { order_id: 7, order_sn: 'S7' }, 'S7', LASER],
    ['an interrupted task', { order_id: 8, status: 'processing' }, '8', LASER],
    ['a bare task', { order_id: undefined, target_printer: '' }, '-', '-'],
  ])('%s tells the cloud and the log', async (_what, task, order_sn, printer_name) => {
    const { handler, store, told, logger } = desk
    const abandon = vi.spyOn(getOrderAbandon(), 'addAbandon')
    store.syncQueueData([order('a', task)])
    const deleted = await answerOf(handler.deleteQueueTask('a', 'received'))
    expect(deleted).toEqual({ success: true, message: '待打印任务已删除' })
    expect(store.queue).toEqual([])
    expect(abandon).toHaveBeenCalledWith(task.order_id, 'manual_remove', task.order_sn ?? '')
    expect(told).toContainEqual(['print-queue-updated', undefined])
    expect(logger.info).toHaveBeenCalledWith('task_removed', {
      task_id: 'a',
      task_type: 'received',
      order_sn,
      printer_name,
      detail: `用户手动删除任务 - 订单:${order_sn}, 打印机:${printer_name}`,
    })
  })

  test.each([
    ['received', 'print-queue.json'],
    ['failed', 'print-records.json'],
  ])('a %s order is moved and deleted while another program holds the file', async (type, file) => {
    const { handler, store, disk } = desk
    await answerOf(store.addTask(order('a')))
    await answerOf(store.archive(order('b', { status: 'failed' }), 'failed'))
    disk.holdUntil(Date.now() + 10_000, path.join(app.getPath('userData'), file))
    const [id] = type === 'received' ? ['a'] : ['b']
    expect(await answerOf(handler.moveTaskToTop('a'))).toMatchObject({ success: true })
    expect(await answerOf(handler.deleteQueueTask(id as string, type))).toMatchObject({
      success: true,
    })
    if (type === 'failed') return
    expect(await answerOf(handler.clearRecords('failed'))).toMatchObject({ success: true })
  })

  test.each([
    ['success', 'completed', true],
    ['partial', 'success', true],
    ['partial', 'partial_completed', true],
    ['success', 'partial', true],
    ['failed', 'failed', true],
    ['failed', 'success', false],
    ['failed', 'anything', false],
    ['failed', 'received', false],
  ])('a %s record as "%s": %s', async (list, type, isFound) => {
    const { handler, store, told } = desk
    store.syncRecordsData({ [list]: [record('a'), record('b')] })
    const reply = await answerOf(handler.deleteQueueTask('a', type))
    const refusal = type === 'received' ? '待打印任务不存在或无法删除' : '任务不存在或已删除'
    expect(reply).toEqual({ success: isFound, message: isFound ? '任务已删除' : refusal })
    const left = store.getRecords()[list as 'failed'].map(({ id }) => id)
    expect(left).toEqual(isFound ? ['b'] : ['a', 'b'])
    expect(told.some(([channel]) => channel === 'print-records-updated')).toBe(isFound)
  })
})
