import { delay } from '../../shared/time-limit'
import { LOG_ACTIONS } from '../log-actions'
import { logWarn, stringifyArg } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { WindowsCommonUtils } from '../windows-common-utils'
import type { PrePrintVerdict } from '../windows-common-utils/types'
import { removeJob } from './job-removal'
import { noteFault } from './printer-gate/memory'
import { isPending, jobIdOf, SubmittedJob } from './submitted-job'
import type { JobConfirmResult, JobEnterResult, JobSnapshot, PrinterJobList } from './types'

/** Why a job was deleted that its printer could have printed. */
export const CANCELLED = 'order_cancelled'

const ENTER_LIMIT_MS = 10_000
const ENTER_INTERVAL_MS = 300
const CONFIRM_LIMIT_MS = 30_000
const CONFIRM_INTERVAL_MS = 500
/**
 * Most drivers tell a fault only while there is a job: without one the printer looks well, and the next orders
 * are sent into its jam. So the next job of which no page is out stays, and prints when the fault is cleared;
 * but not for longer than this.
 */
const FAULT_LIMIT_MS = 5 * 60_000
/** A printer check may start system queries, so only every so many looks at the jobs bring one. */
const LOOKS_PER_PRINTER_CHECK = 10

/** Follows a submitted job through its printer's queue. No operation fails. */
export const jobTracking = {
  /** Null: the jobs cannot be listed. */
  async _captureJobIdsNative(this: Handler, printerName: string): Promise<JobSnapshot> {
    try {
      const jobs = await this._printersNativeModule?.listActiveJobs(printerName)
      return jobs ? new Set(jobs.flatMap((job) => jobIdOf(job) ?? [])) : null
    } catch {
      return null
    }
  },

  /** Whether the printer has got a job that it had not `before`. */
  async _waitPrintJobEnterQueue(
    this: Handler,
    printerName: string,
    before: JobSnapshot,
    limitMs = ENTER_LIMIT_MS,
  ): Promise<JobEnterResult> {
    const jobList = this._printersNativeModule
    if (!before || !jobList) return { entered: false, degraded: true }
    const job = toSubmittedJob(before)
    const startedAt = performance.now()
    try {
      while (performance.now() - startedAt <= limitMs) {
        job.find(await jobList.listActiveJobs(printerName))
        if (job.hasEntered) return { entered: true }
        await delay(ENTER_INTERVAL_MS)
      }
      return { entered: false, reason: 'enter_timeout' }
    } catch (error) {
      return { entered: false, reason: `enter_exception: ${stringifyArg(error)}` }
    }
  },

  /**
   * Waits until the job has left the queue as a printed one does. When the printer fails it, the job is
   * deleted first: it would print once the fault is cleared, and once more by its next try.
   */
  async _waitForPrintJobDoneNative(
    this: Handler,
    printerName: string,
    before: JobSnapshot,
    limitMs = CONFIRM_LIMIT_MS,
    intervalMs = CONFIRM_INTERVAL_MS,
    copies = 1,
  ): Promise<JobConfirmResult> {
    const jobList = this._printersNativeModule
    if (!jobList) {
      const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"作业列表模块不可用，最终确认已降级，失败或卡纸的打印可能被归档为成功`
      logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, text)
      return unconfirmed('native_unavailable')
    }
    const job = before && toSubmittedJob(before)
    const times = { limitMs, intervalMs, settleMs: settleTime(copies) }
    try {
      return await follow(this, jobList, printerName, job, times)
    } catch (error) {
      return unconfirmed(`confirm_exception: ${stringifyArg(error)}`)
    }
  },

  async _confirmPrintJobAfterSubmit(
    this: Handler,
    printerName: string,
    before: JobSnapshot,
    copies = 1,
  ): Promise<JobConfirmResult> {
    const result = await this._waitForPrintJobDoneNative(
      printerName,
      before,
      CONFIRM_LIMIT_MS,
      CONFIRM_INTERVAL_MS,
      Math.max(1, copies),
    )
    if (!result.confirmed) {
      const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"作业未能确认完成:`
      logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, text, result.reason)
    }
    return result
  },

  /** The job is known to have failed; every other doubt counts as printed. */
  _isConfirmedJobFailure(this: Handler, result?: JobConfirmResult | null): boolean {
    if (!result || result.confirmed) return false
    return /^(no_matching_printjob$|printer_error_during_print)/.test(String(result.reason))
  },
}

/** Without a job to follow, an empty queue has to do. */
async function follow(
  handler: Handler,
  jobList: PrinterJobList,
  printerName: string,
  job: SubmittedJob | null,
  { limitMs, intervalMs, settleMs }: Record<'limitMs' | 'intervalMs' | 'settleMs', number>,
): Promise<JobConfirmResult> {
  const startedAt = performance.now()
  let until = startedAt + limitMs
  let goneSince: number | undefined
  for (let look = 1; performance.now() <= until; look++) {
    const isCheckDue = look % LOOKS_PER_PRINTER_CHECK === 0
    const told = isCheckDue ? await findFault(printerName) : undefined
    const jobs = await jobList.listActiveJobs(printerName)
    // Windows may tell of a fault for some seconds after somebody has cleared it.
    const fault = isCheckDue && job?.hasMovedOn(jobs) ? undefined : told
    if (job ? job.find(jobs).some(isPending) || !job.hasEntered : jobs.length) {
      goneSince = undefined
      if (fault !== undefined) noteFault(handler, printerName)
      const reason = job && whyToDelete(job, fault)
      const isWitness = fault !== undefined && job?.isNext(jobs) && !job.isCancelled()
      if (isWitness && performance.now() - startedAt < FAULT_LIMIT_MS) {
        until = performance.now() + limitMs
      } else if (reason && (await isDeleted(handler, printerName, job))) {
        return { ...unconfirmed(reason), isUntouched: job.isUntouched }
      }
    } else {
      goneSince ??= performance.now()
      if (!job || performance.now() - goneSince >= settleMs) return { confirmed: true }
    }
    await delay(intervalMs)
  }
  return unconfirmed(job?.hasEntered === false ? 'no_matching_printjob' : 'timeout_after_match')
}

/** Of a cancelled order nothing more is sent to the printer; what it has begun comes out. */
function whyToDelete(job: SubmittedJob, fault: string | undefined) {
  if (fault !== undefined) return `printer_error_during_print: ${fault}`
  return job.isUntouched && job.isCancelled() ? CANCELLED : undefined
}

/** One that came out after all, or cannot be deleted, is followed on. */
async function isDeleted(handler: Handler, printerName: string, job: SubmittedJob) {
  if ((await removeJob(handler, printerName, job)) === 'deleted') return true
  job.handOver?.isWhole(job.ids)
  return false
}

const toSubmittedJob = (before: ReadonlySet<number>) =>
  before instanceof SubmittedJob ? before : new SubmittedJob(before)

const unconfirmed = (reason: string) => ({ confirmed: false, reason }) as const

/** The printer's driver may list a job of many copies anew. */
const settleTime = (copies: number) => Math.min(900 + 270 * Math.max(1, copies), 18_000)

/** What stops the printer. A check that fails tells nothing. */
async function findFault(printerName: string): Promise<string | undefined> {
  const verdict = await WindowsCommonUtils.checkPrinterErrors(printerName).catch(() => undefined)
  if (!verdict?.hasError || verdict.canContinue || isRunningLow(verdict)) return undefined
  return verdict.errorMessage ?? ''
}

/** Low paper or low toner, which keep new jobs back and let the present one come out. */
const isRunningLow = ({ details = {} }: PrePrintVerdict) =>
  ['3', '5', 'paper_problem', 'toner_low'].includes(
    String(details.errorDetail ?? details.detectedErrorState),
  )
