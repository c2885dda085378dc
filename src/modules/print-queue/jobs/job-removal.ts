import { delay } from '../../../shared/time-limit'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { WAITING_JOB } from '../../windows-common-utils/print-jobs'
import type { CommandResult } from '../../windows-common-utils/types'
import type { ListedJob } from '../types'
import { isPending, isTakenAway, JOB_STATUS, jobIdOf } from './listed-job'
import type { SubmittedJob } from './submitted-job'

const MAX_ATTEMPTS = 3
/** The spooler needs a moment to take a deleted job off its list. */
const PAUSE_MS = 500

/**
 * What becomes of a job that is to be deleted. `left`: Windows did not have it any more when it was told to,
 * since the printer was through with it. `begun`: it was to be spared, and was. `stays`: it is still there, or
 * nobody could look.
 */
export type Removal = 'deleted' | 'left' | 'begun' | 'stays'

/** Nobody can tell how far it was. */
const UNKNOWN: ListedJob = { Status: JOB_STATUS.PRINTING }

/**
 * Deletes what a printer has still to print of a document, so that nothing of it comes out beside its next
 * try.
 */
export async function removeJob(
  handler: Handler,
  printerName: string,
  job: SubmittedJob,
  /** spares one that has its turn before Windows deletes it: its printer is well again, or it is the next in line */
  { unlessBegun = false } = {},
): Promise<Removal> {
  let isDeleted = false
  let isKnown = true
  // Nobody has seen it coming, so nobody can tell that it came out.
  let wasThere = !job.hasEntered
  for (let attempt = 0; attempt <= MAX_ATTEMPTS; attempt++) {
    if (attempt) await delay(PAUSE_MS)
    const listed = await listJobs(handler, printerName, job)
    if (job.isMixedUp) break
    // The viewer, or the shopkeeper, has been faster.
    wasThere ||= listed?.some(isTakenAway) === true
    const pending = listed?.filter(isPending)
    if (unlessBegun && pending?.length && !job.isUntouched) return 'begun'
    // Windows has taken the deletion, and its spooler does not answer any more.
    if (pending ? !pending.length : isDeleted) {
      if (!isKnown) job.remember(UNKNOWN)
      return wasThere ? 'deleted' : 'left'
    }
    if (attempt === MAX_ATTEMPTS) break
    if (pending) isDeleted = true
    if (pending?.length) await job.handOver?.noteDeleted()
    for (const each of pending ?? []) {
      const id = jobIdOf(each) ?? ''
      const answer = await WindowsCommonUtils.cancelPrintJob(printerName, id, { unlessBegun })
      isDeleted &&= answer.success
      const found = readFound(answer)
      if (!found) continue
      // While PowerShell started, its printer may have got through with it.
      wasThere ||= isPending(found) || isTakenAway(found)
      // Pages may have come out since the last look: PowerShell takes its time to start.
      if (found === UNKNOWN) isKnown = false
      else job.remember(found)
    }
  }
  const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"中的作业未能删除:`
  logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, text, [...job.ids])
  return 'stays'
}

/** The job as it was when Windows deleted it; undefined when there was none any more. */
function readFound(answer: CommandResult): ListedJob | undefined {
  const text = answer.success ? answer.stdout.trim() : 'unknown'
  if (!text) return undefined
  try {
    const { JobStatus, PagesPrinted } = JSON.parse(text)
    // A number or words: that is up to the edition of PowerShell's module.
    const status = typeof JobStatus === 'string' ? readStatus(JobStatus) : JobStatus
    return { Status: status, PagesPrinted }
  } catch {
    return UNKNOWN
  }
}

/** Its entries in the queue. PowerShell is asked only where the job list does not answer. */
async function listJobs(
  { _printersNativeModule: jobList }: Handler,
  printerName: string,
  job: SubmittedJob,
): Promise<ListedJob[] | undefined> {
  try {
    if (jobList) return await job.lookUp(printerName, jobList)
  } catch {
    // as without it
  }
  const list = await WindowsCommonUtils.getPrintJobs(printerName)
  if (!list.success) return
  const jobs = list.jobs.map(({ Id, DocumentName, JobStatus }) => ({
    Id,
    Document: DocumentName,
    Status: readStatus(String(JobStatus)),
  }))
  return job.find(jobs)
}

/** From Windows' words: whether it is being deleted, has had its turn, and is through. */
function readStatus(words: string) {
  const hasBegun = !new RegExp(WAITING_JOB).test(words)
  const isThrough = /Printed|Complete/.test(words)
  return (
    (/Delet(ing|ed)/.test(words) ? JOB_STATUS.DELETING : 0) |
    (hasBegun ? JOB_STATUS.PRINTING : 0) |
    (isThrough ? JOB_STATUS.PRINTED : 0)
  )
}
