import { delay } from '../../../shared/time-limit'
import type { TaskPrintJob } from '../types'

const MAX_MS = 60_000
const PAGE_MS = 1000
const SPARE_MS = 1000

const copiesOf = (job: TaskPrintJob) => job.copies || 1
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)
const itemJobs = (jobs: TaskPrintJob[]) => jobs.filter((job) => job.type === 'order_item')
const pagesOf = (jobs: TaskPrintJob[]) =>
  sum(itemJobs(jobs).map((job) => (job.pageCount || 1) * copiesOf(job)))

/** Milliseconds for all documents of a task in one job, with a cover page whether or not there is one. */
export const estimateMergedJob = (jobs: TaskPrintJob[]) =>
  Math.min((1 + pagesOf(jobs)) * PAGE_MS + SPARE_MS, MAX_MS)

/** Milliseconds for documents that print one after the other. */
export function estimateSingleJobs(jobs: TaskPrintJob[]) {
  const items = itemJobs(jobs)
  const averageCopies = items.length ? Math.ceil(sum(items.map(copiesOf)) / items.length) : 1
  return Math.min((pagesOf(jobs) + averageCopies) * PAGE_MS + SPARE_MS, MAX_MS)
}

/** Waits until the estimated time has passed since `performance.now()` gave the start. */
export async function waitForRest(estimate: number, startedAt: number) {
  const rest = estimate - (performance.now() - startedAt)
  if (rest > 0) await delay(rest)
}
