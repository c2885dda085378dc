import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { findQueueFile } from '../queue-files'
import { checkProcessingPrintTasks } from './processing-tasks'

const NOW = Date.parse('2026-03-01T12:00:00Z')
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString()
const nothing = {
  hasProcessingTasks: false,
  processingTasks: [],
  processingCount: 0,
  queuingCount: 0,
  orderNos: [],
}

const file = findQueueFile('print-queue.json')
beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] })
  fs.mkdirSync(path.dirname(file), { recursive: true })
  return () => vi.useRealTimers()
})

const check = (queue: unknown) => {
  fs.writeFileSync(file, JSON.stringify({ queue }))
  return checkProcessingPrintTasks()
}

test('counts what is being printed and what is queuing, each in queue order', async () => {
  const queue = [
    { id: 'a', order_no: 'N1', status: 'QUEUING', created_at: minutesAgo(500) },
    { id: 'b', order_no: 'N2', orderNo: 'old', status: 'processing', startedAt: minutesAgo(10) },
    { id: 'c', status: 'processing', updated_at: NOW - 60_000 },
    { id: 'd', orderNo: 'N4', status: 'processing', startedAt: '', started_at: minutesAgo(-5) },
    { id: 'e', order_no: 'N5', status: 'received' },
  ]
  expect(await check(queue)).toEqual({
    hasProcessingTasks: true,
    processingTasks: [{ id: 'b', orderNo: 'N2' }, { id: 'c' }, { id: 'd', orderNo: 'N4' }],
    processingCount: 3,
    queuingCount: 1,
    orderNos: ['N2', 'N4', 'N1'],
  })
})

test.each([
  ['half an hour old', { status: 'processing', startedAt: minutesAgo(30) }],
  ['no time', { status: 'processing', createdAt: minutesAgo(1) }],
  ['no date', { status: 'processing', startedAt: 'soon', created_at: minutesAgo(1) }],
  ['capitals', { status: 'PROCESSING', startedAt: minutesAgo(1) }],
])('a task does not count: %s', async (_why, task) => {
  expect(await check([{ id: 'a', order_no: 'N1', ...task }])).toEqual(nothing)
})

/** One document for each item, that Windows has had whole for so many seconds; undefined when it has not. */
test.each<[string, (number | undefined)[], isPrinting: boolean]>([
  ['has had all of it for half a minute', [50, 31], false],
  ['has got the last document just now', [50, 29], true],
  ['is still getting the last document', [50, undefined], true],
])('an order that Windows %s', async (_what, ages, isPrinting) => {
  const handedOver = ages.map((age, item) => ({
    isWhole: age !== undefined,
    ...(age && { wholeSince: minutesAgo(age / 60) }),
    items: [item],
  }))
  const items = ages.map(() => ({ status: 'processing' }))
  const task = { id: 'a', status: 'processing', startedAt: minutesAgo(1), items, handedOver }
  expect((await check([task])).hasProcessingTasks).toBe(isPrinting)
})

test.each([' \n', '{}', 'null'])('a queue file with %j counts as an empty queue', async (text) => {
  fs.writeFileSync(file, text)
  expect(await checkProcessingPrintTasks()).toEqual(nothing)
  fs.rmSync(file)
  expect(await checkProcessingPrintTasks()).toEqual(nothing)
})

test('a queue file that nobody can read does not pass for an empty one', async () => {
  for (const text of ['{"queue": [', '{"queue": {}}']) {
    fs.writeFileSync(file, text)
    await expect(checkProcessingPrintTasks()).rejects.toThrow()
  }
  vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
  const held = Object.assign(new Error('held'), { code: 'EBUSY' })
  vi.spyOn(fs, 'readFileSync').mockImplementation(() => {
    throw held
  })
  await expect(checkProcessingPrintTasks()).rejects.toBe(held)
  vi.restoreAllMocks()
})
