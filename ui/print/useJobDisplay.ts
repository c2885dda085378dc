import type { PrintJob } from '../stores/print-job'
import { getJobError } from './job-error'
import { isPrinted } from './job-states'
import { formatOrderTime, getWaitStatus } from './order-age'
import { calcShrinkPages, formatShrink } from './sheets'

/** How many documents of a job are out, and of how many. */
function progressOf(job: PrintJob) {
  const total = job.items.length || job.totalPages || 1
  const done = isPrinted(job)
    ? total
    : job.items.filter((item) => item.status === 'completed').length
  return { done, total }
}

function getProgressCount(job: PrintJob): string {
  const { done, total } = progressOf(job)
  return `${done}/${total}`
}

/** In per cent. */
function getProgressWidth(job: PrintJob): number {
  const { done, total } = progressOf(job)
  return Math.min(100, (done / total) * 100)
}

/** What an order is called when there is no room for more. */
export const titleOf = ({ orderNo, fileName }: PrintJob) => orderNo || fileName

/** How the board puts a job into words. */
export const useJobDisplay = () => ({
  formatOrderTime,
  getWaitStatus,
  getJobError,
  getProgressCount,
  getProgressWidth,
  formatShrink,
  calcShrinkPages,
})
