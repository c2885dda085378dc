import fs from 'node:fs'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { silence } from '../../modules/test-tools/silence'
import { getUnifiedQueueManager } from '../../modules/unified-queue-manager'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { findQueueFile } from '../queue-files'
import { finalizeTasks } from './finalize-tasks'
import { context, openWindow, running } from './test-page'

const file = findQueueFile('print-queue.json')
const text = '应用更新强制中断：相关任务已标记为失败，请手动重打'
const report = vi.fn()
const item = (order_item_id?: number) => ({ order_item_id }) as OrderItem
const whole = { isWhole: true, items: [0] }
const tasks = () =>
  [
    { id: 'printing', status: 'processing', items: [item(1), item(), item(2), item(3)] },
    { id: 'waiting', status: 'received', items: [item(4)] },
    { id: 'coming out', status: 'processing', items: [item(6)], handedOver: [whole] },
    { id: 'old', status: 'QUEUING', files: [item(5)], error_message: '缺纸', error_type: 'paper' },
  ] as unknown as PrintTask[]

beforeEach(() => {
  silence()
  fs.mkdirSync(app.getPath('userData'), { recursive: true })
  running.handler = { updateOrderItemStatusViaApi: report }
  running.store = null
  report.mockReset().mockResolvedValue({ code: 200 })
})

test.each(['the store', 'the file alone'])(
  'what is being printed fails and stays in the queue of %s, and the cloud hears of each item',
  async (place) => {
    const sent = openWindow()
    if (place === 'the store') {
      const store = getUnifiedQueueManager()
      running.store = store
      await store.addTasks(tasks())
    } else fs.writeFileSync(file, JSON.stringify({ queue: tasks() }))
    report.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce(null)

    const counts = { success: true, finalizedCount: 2, syncedCount: 2 }
    expect(await finalizeTasks(context)).toEqual(counts)
    expect(report.mock.calls.map(([one, , ...rest]) => [one.order_item_id, ...rest])).toEqual(
      [1, 2, 3, 5].map((id) => [id, 'failed', text]),
    )
    const { queue } = JSON.parse(fs.readFileSync(file, 'utf8'))
    const time = expect.stringMatching(/^\d{4}-.*Z$/)
    const ended = { status: 'failed', was_force_finalized: true, force_finalized_at: time }
    expect(queue).toMatchObject([
      { ...ended, error_message: text, error_type: 'system_interrupt' },
      { status: 'received' },
      { status: 'processing' },
      { ...ended, error_message: '缺纸', error_type: 'paper' },
    ])
    expect(queue[0].force_finalized_at).toBe(queue[3].force_finalized_at)
    expect(sent.at(-1)).toMatchObject(['auto-print-queue-updated', { queue }])
    expect(await finalizeTasks(context)).toEqual({ success: true, finalizedCount: 0 })
  },
)

test('a damaged queue file does not pass for an empty queue', async () => {
  fs.writeFileSync(file, '{"queue":[{"id"')
  expect(await finalizeTasks(context)).toMatchObject({
    success: false,
    message: expect.any(String),
  })
  fs.writeFileSync(file, ' ')
  expect(await finalizeTasks(context)).toEqual({ success: true, finalizedCount: 0 })
})
