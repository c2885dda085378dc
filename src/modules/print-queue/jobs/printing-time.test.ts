import { afterEach, expect, test, vi } from 'vitest'
import type { TaskPrintJob } from '../types'
import { estimateMergedJob, estimateSingleJobs, waitForRest } from './printing-time'

afterEach(() => void vi.useRealTimers())

const cover: TaskPrintJob = { type: 'pickup_code', filePath: '', copies: 1, pageCount: 1 }
const document = (pageCount: number, copies = 1): TaskPrintJob => ({
  type: 'order_item',
  filePath: '',
  orderItem: {},
  itemIndex: 0,
  paperSize: 'A4',
  pageCount,
  copies,
})

test.each([
  [[cover, document(3), document(2, 2)], 10_000, 9000],
  [[cover, document(2), document(3, 2), document(1)], 12_000, 11_000],
  [[document(0), document(0)], 4000, 4000],
  [[document(100)], 60_000, 60_000],
  [[cover], 2000, 2000],
])('the time of a print follows from its pages and copies (%#)', (jobs, single, merged) => {
  expect([estimateSingleJobs(jobs), estimateMergedJob(jobs)]).toEqual([single, merged])
})

test('what has passed since the start is not waited for again', async () => {
  vi.useFakeTimers()
  const start = performance.now()
  const ended = waitForRest(10_000, start - 4000).then(() => performance.now() - start)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await ended).toBe(6000)
  await waitForRest(10_000, start - 4000)
})
