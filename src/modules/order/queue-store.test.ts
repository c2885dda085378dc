import fs from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../shared/records/print-task'
import type { ArchiveEntry, RecordType } from '../../shared/records/queue-data'
import { silence } from '../test-tools/silence'
import { UnifiedQueueManager } from '../unified-queue-manager'
import { QueueStore, resolveQueueStoragePath } from './queue-store'

let store: UnifiedQueueManager
let orders: QueueStore

beforeEach(async () => {
  silence()
  store = new UnifiedQueueManager()
  await store.startEmpty()
  orders = new QueueStore({ queueManager: store })
})
afterEach(async () => {
  store.stopConsistencyCheck()
  await store.flushAll()
  vi.restoreAllMocks()
})

const task = (id: string, more: Partial<PrintTask> = {}): PrintTask => ({
  id,
  order_id: 12,
  order_sn: 'P12',
  ...more,
})
const record = (type: RecordType, entry: PrintTask) =>
  store.changeRecords((records) => records[type].unshift(entry as ArchiveEntry))

test.each<[string, Partial<PrintTask>, RecordType | 'queue', number | undefined, string]>([
  ['queued', { group_id: 1 }, 'queue', 1, 'queue'],
  ['queued for another printer', { group_id: 1 }, 'queue', 2, 'new'],
  ['queued without a group', {}, 'queue', 2, 'queue'],
  ['queued with group 0', { group_id: 0 }, 'queue', 2, 'queue'],
  ['printed', { group_id: 1 }, 'success', 1, 'success'],
  ['printed elsewhere', { group_id: 1 }, 'success', 2, 'new'],
  ['partly printed', { group_id: 1 }, 'partial', 1, 'partial'],
  ['failed, asked without a group', { group_id: 1 }, 'failed', undefined, 'failed'],
  [
    'complete for the store',
    { group_id: 1, completed_reason: 'store_complete' },
    'success',
    2,
    'success',
  ],
])('an order that is %s', async (_what, more, place, group, expected) => {
  if (place === 'queue') await store.addTask(task('a', more))
  else await record(place, task('a', more))
  const found = orders.isOrderNotified('12', 'P12', group)
  expect(found.inQueue ? 'queue' : (found.recordType ?? 'new')).toBe(expected)
  expect(found.notified).toBe(expected !== 'new')
})

test('the cache answers for the group that it knows, until the order is forgotten', async () => {
  await store.addTask(task('a', { group_id: 1 }))
  orders.isOrderNotified(12, 'P12', 1)
  await store.removeTask('a', { skipAbandon: true })
  const isKnown = (group?: number) => orders.isOrderNotified(12, 'P12', group).notified
  expect([isKnown(1), isKnown(2), isKnown()]).toEqual([true, false, true])
  orders.forgetOrder('12', '')
  orders.forgetOrder('', 'P12')
  expect([isKnown(1), isKnown()]).toEqual([false, false])
})

test('the id of a notified order says nothing about another one with this number', () => {
  orders.markOrderAsNotified(12, 'P12')
  const isKnown = (id: number, sn?: string) => orders.isOrderNotified(id, sn).notified
  expect([isKnown(13, '12'), isKnown(12, 'P12'), isKnown(12)]).toEqual([false, true, true])
})

test('the cache keeps its newest 5000 names', () => {
  for (let id = 0; id < 2501; id++) orders.markOrderAsNotified(id, `P${id}`)
  expect([
    orders.notifiedCache.size,
    orders.notifiedCache.has('0'),
    orders.notifiedCache.has('1'),
  ]).toEqual([5000, false, true])
})

test('a removal takes the whole order and nothing else', async () => {
  await store.addTasks([task('a', { group_id: 1 }), task('b', { order_id: 123, order_sn: 'P123' })])
  await record('failed', task('c'))
  await record('success', task('d'))
  const seen: string[] = []
  const removed = await orders.removeMatched({
    orderIdStr: '12',
    orderSnStr: '',
    logTag: 'Test',
    recordsArrays: ['failed', 'partial'],
    onMatched: ({ id }, source) => seen.push(`${source} ${id}`) > 0,
    onBeforeWriteRecords: (records, taken) => {
      records.success.push(...(taken as ArchiveEntry[]))
      return true
    },
  })
  expect(seen).toEqual(['queue a', 'failed c'])
  expect(removed.removedCount).toBe(2)
  expect(store.queue.map(({ id }) => id)).toEqual(['b'])
  expect(store.getRecords()).toMatchObject({
    failed: [],
    success: [{ id: 'd' }, { id: 'a' }, { id: 'c' }],
  })
})

test('without a task store the files tell and are changed', async () => {
  await store.addTask(task('a'))
  await record('success', task('b', { order_id: 13, order_sn: 'P13' }))
  await store.flushAll()
  const bare = new QueueStore({ storagePath: resolveQueueStoragePath() })
  expect(bare.isOrderNotified(13).recordType).toBe('success')
  const request = { orderIdStr: '12', orderSnStr: '', logTag: 'Test', onMatched: () => true }
  expect((await bare.removeMatched(request)).removedCount).toBe(1)
  expect(bare.getQueueItems()).toEqual([])

  fs.writeFileSync(bare.storagePath as string, '{"queue": [{"id"')
  expect(bare.isOrderNotified(12).notified).toBe(false)
  await expect(bare.removeMatched(request)).rejects.toThrow('damaged')
})

test('a push that comes twice is told by its time', async () => {
  await store.addTask(task('a', { group_id: 1, pushed_at: 'noon' }))
  const wasPushed = (group: number, time?: string) => orders.wasPushed(12, 'P12', group, time)
  expect([wasPushed(1, 'noon'), wasPushed(2, 'noon'), wasPushed(1, 'later'), wasPushed(1)]).toEqual(
    [true, false, false, false],
  )
})
