import { delay } from '../../shared/time-limit'
import { LOG_ACTIONS } from '../log-actions'
import { logWarn } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { WindowsCommonUtils } from '../windows-common-utils'
import { isPending, JOB_STATUS, jobIdOf, type SubmittedJob } from './submitted-job'
import type { ListedJob } from './types'

const MAX_ATTEMPTS = 3
/** The spooler needs a moment to take a deleted job off its list. */
const PAUSE_MS = 500

/**
 * Deletes what a printer has still to print of a document, so that nothing of it comes out beside its next
 * try. False: it is still there, or nobody could look.
 */
export async function removeJob(
  handler: Handler,
  printerName: string,
  job: SubmittedJob,
): Promise<boolean> {
  let isDeleted = false
  for (let attempt = 0; attempt <= MAX_ATTEMPTS; attempt++) {
    if (attempt) await delay(PAUSE_MS)
    const pending = (await listJobs(handler, printerName, job))?.filter(isPending)
    // Windows has taken the deletion, and its spooler does not answer any more.
    if (pending ? !pending.length : isDeleted) return true
    if (attempt === MAX_ATTEMPTS) break
    if (pending) isDeleted = true
    if (pending?.length) await job.handOver?.isTakenBack()
    for (const each of pending ?? []) {
      const { success } = await WindowsCommonUtils.cancelPrintJob(printerName, jobIdOf(each) ?? '')
      isDeleted &&= success
    }
  }
  const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"中的作业未能删除:`
  logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, text, [...job.ids])
  return false
}

/** Its entries in the queue. PowerShell is asked only where the job list does not answer. */
async function listJobs(
  { _printersNativeModule: jobList }: Handler,
  printerName: string,
  job: SubmittedJob,
): Promise<ListedJob[] | undefined> {
  try {
    if (jobList) return job.find(await jobList.listActiveJobs(printerName))
  } catch {
    // as without it
  }
  const list = await WindowsCommonUtils.getPrintJobs(printerName)
  if (!list.success) return
  const jobs = list.jobs.map(({ Id, DocumentName, JobStatus }) => ({
    Id,
    Document: DocumentName,
    Status: /Deleting/.test(String(JobStatus)) ? JOB_STATUS.DELETING : 0,
  }))
  return job.find(jobs)
}
