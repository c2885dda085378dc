import { expect, test } from 'vitest'
import type { PrintTask } from '../../shared/records/print-task'
import { compareQueueTasks, partitionQueueByPrinter, type QueueOrderOptions } from './queue-ops'

const TAKE = {}
const BOARD = { preferProcessing: false }
const RETRY = { preferProcessing: false, useAddedAtFallback: false }

/** In stored order; the id tells what the task is. */
const tasks: PrintTask[] = [
  { id: 'late', createdAt: '2026-03-01T12:00:00Z' },
  { id: 'old layout', added_at: '2026-03-01T09:00:00Z' },
  { id: 'retried', createdAt: '2026-03-01T13:00:00Z', manual_retry_priority: true },
  { id: 'early', createdAt: '2026-03-01T08:00:00Z' },
  { id: 'timeless' },
  { id: 'odd time', createdAt: 'yesterday' },
  { id: 'interrupted', status: 'processing', createdAt: '2026-03-01T10:00:00Z' },
]

test.each<[use: string, options: QueueOrderOptions, order: string]>([
  ['a take', TAKE, 'interrupted,retried,timeless,odd time,early,old layout,late'],
  ['the board', BOARD, 'retried,timeless,odd time,early,old layout,interrupted,late'],
  ['a retry', RETRY, 'retried,old layout,timeless,odd time,early,interrupted,late'],
])('the order for %s', (_use, options, order) => {
  const sorted = tasks.toSorted((a, b) => compareQueueTasks(a, b, options))
  expect(sorted.map(({ id }) => id).join()).toBe(order)
})

test('a printer gives up what waits for it, in either form, and nothing else', () => {
  const queue: PrintTask[] = [
    { id: 'a', target_printer: 'Laser', status: 'received' },
    { id: 'b', target_printer: 'laser' },
    { id: 'c', targetPrinter: 'Laser', status: 'processing' },
    { id: 'd', target_printer: 'Laser', status: 'failed' },
    { id: 'e', target_printer: 'Laser', status: 'completed' },
    { id: 'f', target_printer: 'Laser' },
    { id: 'g', target_printer: 'Laser' },
    { id: 'h' },
  ]
  const { drained, remaining } = partitionQueueByPrinter(queue, 'Laser', 'f')
  expect([drained, remaining].map((list) => list.map(({ id }) => id).join(''))).toEqual([
    'acg',
    'bdefh',
  ])
  expect(partitionQueueByPrinter(undefined, 'Laser')).toEqual({ drained: [], remaining: [] })
})
