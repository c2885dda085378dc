import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getUnifiedQueueManager } from '../modules/unified-queue-manager'
import type { HandedOverJob, OrderItem, PrintTask } from '../shared/records/print-task'
import { shellState } from '../shell-state'
import { openShop, type Shop } from './test-link'

let shop: Shop
beforeEach(async () => {
  shop = await openShop()
})
afterEach(() => shop.close())

const store = getUnifiedQueueManager()
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()
const unreadable: OrderItem[] = [{ error_type: 'order_related' }, {}]

test.each<[string, Partial<PrintTask>, 'added' | 'replaced' | 'skipped']>([
  ['just came', { createdAt: ago(5), status: 'received' }, 'skipped'],
  ['hangs for long', { createdAt: ago(31), status: 'processing' }, 'replaced'],
  ['has no age', { status: 'received' }, 'replaced'],
  ['has an age that nobody can read', { createdAt: 'soon', status: 'received' }, 'skipped'],
  ['prints for long', { id: 'held', createdAt: ago(31), status: 'processing' }, 'skipped'],
  ['has failed', { createdAt: ago(31), status: 'failed' }, 'skipped'],
  ['has partly come out', { status: 'received', items: [{ status: 'completed' }, {}] }, 'added'],
  ['has a broken file', { createdAt: ago(5), status: 'received', items: unreadable }, 'replaced'],
  [
    'is looking into it once more',
    { id: 'held', createdAt: ago(5), status: 'received', items: unreadable },
    'skipped',
  ],
  [
    'has failed in part',
    { createdAt: ago(5), status: 'received', items: [{ status: 'failed', retry_count: 3 }, {}] },
    'replaced',
  ],
  [
    'may come out since a stop',
    { createdAt: ago(31), status: 'received', wasProcessing: true },
    'added',
  ],
  ['is of another printer', { group_id: 3, createdAt: ago(31), status: 'received' }, 'added'],
  ['is of every printer', { group_id: '', createdAt: ago(5), status: 'received' }, 'skipped'],
  [
    'has its id as text',
    { order_id: '12', order_sn: 'B', createdAt: ago(5), status: 'received' },
    'skipped',
  ],
  ['is of another order', { order_id: 123, order_sn: 'B' }, 'added'],
])('beside a task that %s an order is %s', async (_, fields, outcome) => {
  Object.assign(shellState.autoPrintQueueHandler ?? {}, {
    _isTaskBeingExecuted: (id: string) => id === 'held',
  })
  const handedOver = [{ document: '1.pdf', isWhole: true, items: [0] }] as HandedOverJob[]
  const order12 = { order_id: 12, order_sn: 'A', group_id: 2 }
  const queued = { id: 'old', ...order12, handedOver, pickup_code_printed: true, ...fields }
  await store.writeQueueData({ queue: [queued, { id: 'last' }] })
  const order = { order_no: 'A', group_id: '2', target_printer: 'Front' }
  const result = await shop.startLink().addToPrintQueue(12, order, 'today')
  expect(result).toEqual(
    outcome === 'skipped' ? { addedCount: 0, skippedCount: 1 } : { addedCount: 1, skippedCount: 0 },
  )
  expect(store.queue).toHaveLength(outcome === 'added' ? 3 : 2)
  const [first, , added] = store.queue
  const fresh = { order_no: 'A', status: 'received', target_printer: 'Front' }
  // Else the next start could take the new one for printed, and it would come without its pickup-code page.
  const unprinted = { handedOver: undefined, pickup_code_printed: undefined }
  if (outcome === 'replaced') expect(first).toMatchObject({ id: 'old', ...fresh, ...unprinted })
  if (outcome === 'added') expect(added).toMatchObject(fresh)
  // Whichever task stands for the order knows this push again.
  expect(store.queue.filter((task) => task.pushed_at === 'today')).toHaveLength(1)
  await nextTurn()
  expect(shop.heard('printers are woken')).toHaveLength(outcome === 'skipped' ? 0 : 1)
})

test('two parts of an order for the same printer are two tasks, also under an old clock', async () => {
  const client = shop.startLink()
  const add = (group_id: number) =>
    client.addToPrintQueue(12, { group_id, target_printer: 'Front' }, 'today')
  const now = Date.now()
  await store.writeQueueData({ queue: [{ id: `12_Front_${now + 1}`, order_id: 12, group_id: 9 }] })
  vi.setSystemTime(now)
  await Promise.all([add(1), add(2)])
  expect(new Set(store.queue.map(({ id }) => id)).size).toBe(3)
})
