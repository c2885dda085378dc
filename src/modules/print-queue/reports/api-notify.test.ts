import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../../sim/cloud'
import { SHARED_API_CONFIG } from '../../../shared/api-client'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { silence } from '../../test-tools/silence'
import { windUntilDone } from '../../test-tools/wind-on'
import { buildStatusReport, type ReportedStatus } from './status-report'

const NOW = Date.parse('2027-03-01T08:00:00.000Z')
/** So many seconds after the first report. */
const at = (seconds: number) => new Date(NOW + seconds * 1000).toISOString()

const task: PrintTask = { id: 't', order_id: '12_3_4', order_sn: 'S12' }
let handler: AutoPrintQueueHandlerV2
const send = vi.fn()
beforeEach(() => {
  silence()
  vi.useFakeTimers({ now: NOW })
  send.mockClear()
  const page = { isDestroyed: () => false, send }
  const window = { isDestroyed: () => false, webContents: page }
  handler = new AutoPrintQueueHandlerV2()
  handler.mainWindow = window as unknown as BrowserWindow
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the cloud takes the reports of an order, and the page hears how the order stands', async () => {
  vi.useRealTimers()
  const cloud = await startCloud()
  SHARED_API_CONFIG.BASE_URL = cloud.url
  const { order_id, frames } = cloud.pushOrder('device', { files: [{}] })
  const [frame = { order_data: {} }] = frames
  const { files } = frame.order_data as { files: OrderItem[] }
  const order_item_id = files[0]?.order_item_id
  const item: OrderItem = { order_item_id, product_name: '论文', print_started_time: at(0) }
  const order = { id: 't', order_id }
  await handler.updateOrderItemStatusViaApi(item, order, 'processing')
  Object.assign(item, { print_completed_time: at(5), error_type: 'order_related', retry_count: 3 })
  await handler.updateOrderItemStatusViaApi(item, order, 'completed')
  const reply = await handler.updateOrderItemStatusViaApi(item, order, 'failed', '文件损坏')
  await cloud.stop()

  expect([reply?.code, cloud.notes]).toEqual([200, []])
  const head = { order_item_id, order_id, order_sn: null }
  const error = { error_type: 'order_related', error_code: null, retry_count: 3 }
  const end = { print_completed_time: at(5), print_duration: 5000 }
  const error_message = '文件损坏'
  const log = { order_item_id, file_name: '论文', error_message, error_type: 'order_related' }
  const print_error_log = expect.stringContaining(JSON.stringify(log).slice(0, -1))
  const expected = [
    {
      ...{ ...head, status: 'processing', error_message: null, error_type: null, error_code: null },
      ...{ retry_count: 0, print_started_time: at(0) },
    },
    { ...head, status: 'completed', error_message: null, ...error, ...end },
    { ...head, status: 'failed', error_message, ...error, ...end, print_error_log },
  ]
  const bodies = cloud.requests.map(({ body }) => body)
  expect(bodies).toEqual(expected)
  // The cloud reads them by their order, too.
  expect(bodies.map(Object.keys)).toEqual(expected.map(Object.keys))
  const notice = ['print-order-status-changed', expect.stringMatching(/^订单状态: ./)]
  const notices = send.mock.calls.map(([channel, event]) => [channel, event.message])
  expect(notices).toEqual([notice, notice, notice])
})

/** Answers as told, and keeps the second and the item's status of each request. */
function fakeCloud(answer: (second: number) => Response | Promise<Response>) {
  const requests: string[] = []
  vi.stubGlobal('fetch', async (_url: string, { body, signal }: RequestInit) => {
    signal?.throwIfAborted()
    const second = (Date.now() - NOW) / 1000
    requests.push(`${second} ${JSON.parse(String(body)).status}`)
    return Promise.race([
      answer(second),
      new Promise<never>((_resolve, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason))
      }),
    ])
  })
  return requests
}
const refusal = () => Response.json({ code: 500, message: 'busy' })
const secondsOf = (requests: string[]) => requests.map((request) => Number.parseFloat(request))

test('a report is tried fifteen times, then the item keeps its state', async () => {
  const requests = fakeCloud(refusal)
  const item: OrderItem = { order_item_id: 1, status: 'completed' }
  const reply = await windUntilDone(handler.updateOrderItemStatusViaApi(item, task, 'completed'))
  expect([reply, item.status]).toEqual([null, 'completed'])
  const attempt = [0, 1, 3, 7, 7]
  const expected = [0, 8, 17].flatMap((start) => attempt.map((pause) => start + pause))
  expect(secondsOf(requests)).toEqual(expected)
})

test('a cloud that does not answer is asked once more without the token', async () => {
  const silent = new Promise<never>(() => {})
  const ok = () => Response.json({ code: 200, data: { order_status: 30 } })
  const requests = fakeCloud((second) => (second < 30 ? silent : ok()))
  const report = handler.updateOrderItemStatusViaApi({ order_item_id: 1 }, task, 'completed')
  expect(await windUntilDone(report)).toMatchObject({ code: 200 })
  expect(secondsOf(requests)).toEqual([0, 30])
  expect(send).not.toHaveBeenCalled()
})

test('old news never follows newer news', async () => {
  const requests = fakeCloud(refusal)
  const item: OrderItem = { order_item_id: 1, status: 'processing' }
  const started = handler.updateOrderItemStatusViaApi(item, task, 'processing')
  setTimeout(() => {
    item.status = 'failed'
  }, 2000)
  expect(await windUntilDone(started)).toBeNull()
  expect(requests).toEqual(['0 processing', '1 processing'])

  requests.length = 0
  const failed = handler.updateOrderItemStatusViaApi(item, task, 'failed', 'jam')
  await vi.advanceTimersByTimeAsync(500)
  const copy: OrderItem = { order_item_id: 1, status: 'processing' }
  const again = handler.updateOrderItemStatusViaApi(copy, task, 'processing')
  await windUntilDone(Promise.all([failed, again]))
  expect(requests.filter((request) => request.endsWith('failed'))).toHaveLength(1)
})

test('a start that is told once more does not mark an order of which its printer got nothing', async () => {
  fakeCloud(refusal)
  const item: OrderItem = { order_item_id: 1, status: 'processing' }
  const started = handler.updateOrderItemStatusViaApi(item, task, 'processing')
  // Between two tries.
  const fail = () => Object.assign(item, { status: 'failed', print_started_time: null })
  setTimeout(fail, 7500)
  await windUntilDone(started)
  expect(item.print_started_time).toBeNull()
})

test.each<[ReportedStatus, OrderItem, object]>([
  ['processing', {}, { print_started_time: at(0) }],
  ['processing', { print_started_time: at(-9) }, { print_started_time: at(-9) }],
  ['completed', {}, { print_completed_time: at(0) }],
  [
    'completed',
    { print_started_time: at(-9), print_completed_time: at(-2) },
    { print_completed_time: at(-2), print_duration: 7000 },
  ],
  // It failed before, and came again.
  [
    'failed',
    { print_started_time: at(-9), print_completed_time: at(-60) },
    { print_completed_time: at(0), print_duration: 9000 },
  ],
  // The clock was set back meanwhile.
  [
    'completed',
    { print_started_time: at(60) },
    { print_completed_time: at(60), print_duration: 0 },
  ],
])('%s of an item with %o is dated %o', (status, item, dates) => {
  const { print_started_time, print_completed_time, print_duration } = buildStatusReport(
    item,
    task,
    status,
  ) as Record<string, unknown>
  expect({ print_started_time, print_completed_time, print_duration }).toEqual(dates)
  // Its next report gives the same times.
  vi.setSystemTime(NOW + 60_000)
  expect(buildStatusReport(item, task, status)).toMatchObject(dates)
})

test('the cloud knows an order by the first part of its id', () => {
  const ids = ['12_3_4', '12', 12].map(
    (order_id) => buildStatusReport({}, { id: 't', order_id }, 'completed').order_id,
  )
  expect(ids).toEqual(['12', '12', 12])
})
