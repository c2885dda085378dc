import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { RECORD_TYPES } from '../../../shared/records/queue-data'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { MemoryDisk } from '../../test-tools/memory-disk'
import { silence } from '../../test-tools/silence'
import type { UnifiedQueueManager } from '../../unified-queue-manager'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { lookOutForRecoveries } from './missed-recovery'

const P = 'Front Desk Laser'
const HOUR = 60 * 60_000

let handler: AutoPrintQueueHandlerV2
let store: UnifiedQueueManager
let disk: MemoryDisk
let told: string[]
beforeEach(() => {
  vi.useFakeTimers()
  silence()
  disk = new MemoryDisk(app.getPath('userData'))
  handler = new AutoPrintQueueHandlerV2()
  store = handler.queueManager as UnifiedQueueManager
  store.syncRecordsData({})
  told = []
  // The cloud is slow.
  vi.spyOn(handler, 'updateOrderItemStatusViaApi').mockImplementation(
    async (item, task, status, text) => {
      told.push(`${task.id} ${item.order_item_id} ${status}: ${text}`)
      await new Promise((resolve) => setTimeout(resolve, 24_000))
      return { code: 200 }
    },
  )
  vi.spyOn(handler, 'notifyOrderItemStatusChanged').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const items = (...states: string[]) =>
  states.map((state, index): OrderItem => {
    const [status, retries = 0] = state.split(' ')
    return {
      order_item_id: index + 1,
      status: status as OrderItem['status'],
      retry_count: Number(retries),
    }
  })
const order = (id: string, more: Partial<PrintTask> = {}): PrintTask => ({
  id,
  target_printer: P,
  status: 'received',
  items: items('received'),
  ...more,
})

/** The gate refuses the first task in the queue, which the printer's loop has taken. */
async function refuse(status: string, during = () => {}) {
  const task = structuredClone(store.queue[0] as PrintTask)
  handler._heldTasks.hold(P, task)
  const data = store.getQueueData()
  const pending = (task.items ?? []).filter((item) => item.status !== 'completed')
  const result = handler._abortTaskForPrinterError(
    0,
    task,
    data,
    P,
    pending,
    '打印机已脱机',
    status,
  )
  during()
  await vi.advanceTimersByTimeAsync(5000)
  handler._heldTasks.release(task.id)
  return result
}

const whereTasksAre = () => ({
  queue: store.queue.map(({ id }) => id).join(' '),
  ...Object.fromEntries(
    RECORD_TYPES.map((list) => [
      list,
      store
        .getRecords()
        [list].map(({ id }) => id)
        .join(' '),
    ]),
  ),
})

test.each([
  ['offline', true],
  ['error', true],
  ['circuit_open', true],
  ['monitored_block', true],
  ['not_connected', false],
  ['unknown', false],
  ['pending_normal', false],
  ['check_exception', false],
])('a refusal for "%s" takes the waiting orders of the printer along: %s', async (status, all) => {
  store.syncQueueData([
    order('refused', { target_printer_alias: '前台' }),
    order('elsewhere', { target_printer: 'Photo Corner' }),
    order('waits', { status: undefined, target_printer: null, targetPrinter: P }),
    order('half', { items: items('completed', 'received', 'failed 3', 'failed 2') }),
    order('interrupted', { status: 'processing' }),
    order('comes out', { status: 'processing' }),
    order('printed', { items: items('completed') }),
    order('undecided', { wasProcessing: true }),
  ])
  handler._heldTasks.hold(P, { id: 'comes out' })
  const result = await refuse(status, () => {
    // Both arrive while the disk is still busy with the others.
    void store.addTask(order('new here'))
    void store.addTask(order('new elsewhere', { target_printer: 'Photo Corner' }))
  })
  expect(result).toMatchObject({
    success: false,
    message: '打印机不可用',
    errorType: 'printer_related',
    taskRemoved: true,
    finalStatus: 'failed',
  })
  expect(whereTasksAre()).toEqual(
    all
      ? {
          queue: 'elsewhere comes out undecided new here new elsewhere',
          failed: 'interrupted waits refused',
          partial: 'half',
          success: 'printed',
        }
      : {
          queue:
            'elsewhere waits half interrupted comes out printed undecided new here new elsewhere',
          failed: 'refused',
          partial: '',
          success: '',
        },
  )
  await vi.advanceTimersByTimeAsync(HOUR)
  const text = 'failed: 【前台-Front Desk Laser】：打印机已脱机'
  const others = ['waits 1', 'half 2', 'half 4', 'interrupted 1']
  expect(told.sort()).toEqual(
    ['refused 1', ...(all ? others : [])].map((item) => `${item} ${text}`).sort(),
  )
})

test('nobody is told that an order failed which waits again, has printed since, or was deleted', async () => {
  const ids = ['refused', 'told', 'deleted', 'printed', 'waits again']
  store.syncQueueData(ids.map((id) => order(id, { items: items('received', 'received') })))
  await refuse('offline')
  void store.requeue('waits again', 'failed', {})
  const printed = items('completed', 'completed').map((item) => ({ ...item, reportDue: true }))
  void store.archive({ id: 'printed', items: printed }, 'success')
  void store.removeFromRecords('deleted', 'failed')
  await vi.advanceTimersByTimeAsync(HOUR)
  const news = (id: string, status: string) => [`${id} 1 ${status}`, `${id} 2 ${status}`]
  expect(told.map((line) => line.split(':')[0]).sort()).toEqual(
    [
      ...news('printed', 'completed'),
      ...['refused', 'told'].flatMap((id) => news(id, 'failed')),
    ].sort(),
  )
})

test('a disk that refuses the records loses no order', async () => {
  store.syncQueueData([order('refused'), order('waits')])
  disk.format({ at: 1, kind: 'fails' })
  expect(await refuse('offline')).toMatchObject({ taskRemoved: true, finalStatus: 'failed' })
  expect(whereTasksAre()).toMatchObject({ queue: '', failed: 'waits refused' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect([store.isStored('refused'), store.isStored('waits')]).toEqual([true, true])
})

test.each([
  ['was off for longer than it is watched', 'offline', true],
  ['only looked odd, and is not watched', 'pending_normal', false],
])('an order comes back when its printer is well again, which %s', async (_, status, isWatched) => {
  vi.spyOn(WindowsCommonUtils, 'getPrinterStatusFastUncached').mockResolvedValue({
    ...{ success: true, data: { WorkOffline: 'True' }, method: 'cscript_fast' },
  })
  const gate = vi.spyOn(handler, '_resolvePrinterHealthGateUncached')
  gate.mockResolvedValue({ pass: false, status: 'offline' })
  store.syncQueueData([order('a'), order('b')])
  // The queue was started long ago.
  lookOutForRecoveries(handler, 60_000)
  if (isWatched) handler._startAbnormalPrinterMonitor(P)
  while (store.queue.length) await refuse(status)
  await vi.advanceTimersByTimeAsync(HOUR / 2)
  expect(whereTasksAre().queue).toBe('')
  // One look a minute, for all orders together.
  expect(gate.mock.calls.length).toBeLessThan(31)
  gate.mockResolvedValue({ pass: true, status: 'normal' })
  await vi.advanceTimersByTimeAsync(HOUR / 30)
  expect(whereTasksAre().queue.split(' ').sort()).toEqual(['a', 'b'])
})
