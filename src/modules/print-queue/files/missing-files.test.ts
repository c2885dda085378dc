import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../../sim/pc'
import type { OrderItem, OrderItemStatus } from '../../../shared/records/print-task'
import { LOG_ACTIONS } from '../../base/log-actions'
import { getOrderAbandon } from '../../order/order-abandon'
import { answerOf, closeQueue, openQueue, order, START } from '../test-queue'

const now = new Date(START).toISOString()
const there = path.join(thisPc().temp, 'there.pdf')
const gone = path.join(thisPc().temp, 'gone.pdf')

let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  fs.writeFileSync(there, '')
  desk = openQueue()
})
afterEach(closeQueue)

const item = (order_item_id: string, print_url?: string, status: OrderItemStatus = 'received') => ({
  order_item_id,
  print_url,
  status,
})

test('tasks whose files were cleaned away end at once, and the cloud hears of them when it answers', async () => {
  const { handler, store, told, logger } = desk
  const tasks = [
    order('sound', { items: [item('a', there)] }),
    order('printed', { items: [item('b', gone, 'completed')] }),
    order('lost', { items: [item('c1', gone), item('c2', gone, 'completed')] }),
    order('older', { status: 'queuing', items: [item('d')] }),
    order('partly', { items: [item('e1', there), item('e2', gone)] }),
    order('printing', { status: 'processing', items: [item('g', gone)] }),
    order('held', { items: [item('h', gone)] }),
  ]
  store.syncQueueData(structuredClone(tasks))
  handler._heldTasks.hold('Laser', order('held'))
  const reports: string[] = []
  let isCloudThere = false
  vi.spyOn(handler, 'updateOrderItemStatusViaApi').mockImplementation(
    async (reported, _task, status, message) => {
      if (!isCloudThere) return new Promise((resolve) => setTimeout(resolve, 180_000, null))
      reports.push([reported.order_item_id, status, message].join(' '))
      return { code: 200 }
    },
  )

  const counts = { purged: 2, kept: 2, reportFailed: 0 }
  expect(await answerOf(handler.purgeMissingFileTasks())).toEqual(counts)
  const left = Object.fromEntries(store.queue.map(({ id, items }) => [id, items]))
  const failed: OrderItem = {
    ...{ ...item('e2', gone), status: 'failed', error_message: `文件不存在：${gone}` },
    ...{ error_type: 'order_related', retry_count: 3, print_completed_time: now },
    reportDue: true,
  }
  const untouched = tasks.filter(({ id }) => !['lost', 'older'].includes(id))
  expect(left).toEqual({
    ...Object.fromEntries(untouched.map(({ id, items }) => [id, items])),
    partly: [item('e1', there), failed],
  })
  // Nobody here sees them any more, and other terminals do not get them.
  expect([store.getRecords().failed, getOrderAbandon().getPendingCount()]).toEqual([[], 0])
  const events = told.flatMap(([channel, event]) =>
    channel === 'print-order-item-status-changed' ? [event] : [],
  )
  expect(events).toMatchObject([{ order_item_id: 'e2', event_type: 'item_failed' }])
  expect(vi.mocked(logger.info).mock.calls).toContainEqual([
    LOG_ACTIONS.TASK_PURGED_MISSING_FILE,
    {
      ...{ purged_count: 2, kept_count: 2, report_failed_count: 0 },
      detail: '启动自检清理文件缺失任务：移除 2 个，保留 2 个，上报失败 0 个',
    },
  ])

  isCloudThere = true
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  const [missing, nameless] = [`failed 文件不存在：${gone}`, 'failed 文件不存在']
  expect(reports.sort()).toEqual([`c1 ${missing}`, `d ${nameless}`, `e2 ${missing}`])
  expect(store.getRecords(() => true).failed).toEqual([])
})
