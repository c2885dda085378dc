import { t } from '../../shared/messages'
import { within } from '../../shared/time-limit'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn, stringifyArg } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { HandOver } from './hand-over'
import { removeJob } from './job-removal'
import { findFallbackTool, findPreferredTool, type ViewerEnd, type ViewerRun } from './pdf-viewer'
import {
  buildFallbackPrintOptions,
  buildPrimaryPrintOptions,
  type PrintSettings,
} from './print-options'
import { findRefusal, type SubmitFailure } from './submit-refusal'
import { isSpooling, SubmittedJob } from './submitted-job'
import type { ColorMode, DuplexMode, JobArrivals, PrintSubmitResult } from './types'

/** So long the viewer may take for its next page. */
const PAGE_LIMIT_MS = 60_000
const LOOK_INTERVAL_MS = 100

/** Hands a document to its printer. No operation fails. */
export const printSubmit = {
  /** One copy, monochrome, one-sided, the printer's own paper without more said. */
  async _submitPrintJob(
    this: Handler,
    filePath: string,
    printerName: string,
    copies = 1,
    colorMode: ColorMode = 'monochrome',
    duplexMode: DuplexMode = 'simplex',
    paperSize?: string | null,
    note?: HandOver,
  ): Promise<PrintSubmitResult> {
    try {
      const refusal = await findRefusal(this, printerName)
      const settings: PrintSettings = [copies, colorMode, duplexMode, paperSize]
      return refusal ?? (await handOver(this, filePath, printerName, settings, note))
    } catch (error) {
      const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"提交异常:`
      logError(LOG_ACTIONS.PRINT_SUBMIT_ERROR, text, error)
      const reason = stringifyArg(error) || t('main.terr.printSubmitFailed')
      return toFailure(this, printerName, reason, !this._isProbeInfraError(error))
    }
  },

  /**
   * Lets the viewer go on as long as pages of its job reach the spooler, and ends it a minute after the last
   * one. What the spooler has whole prints, whatever has become of the viewer.
   */
  async _racePrintSubmitTimeout(
    this: Handler,
    viewer: ViewerRun,
    printerName: string,
    job: SubmittedJob,
  ): Promise<ViewerEnd> {
    let isSpooled = false
    let pages = 0
    let lastPageAt = performance.now()
    while (performance.now() - lastPageAt <= PAGE_LIMIT_MS) {
      const end = await within(LOOK_INTERVAL_MS, viewer.end, undefined)
      if (end) return isSpooled ? { success: true } : end
      try {
        const jobs = await this._printersNativeModule?.listActiveJobs(printerName)
        const listed = job.find(jobs ?? [])
        // One that goes away while pages still reach it was deleted, by the shopkeeper or by the viewer.
        if (listed.length) isSpooled = !listed.some(isSpooling)
        if (isSpooled) void job.handOver?.isWhole(job.ids)
        const pagesNow = listed.reduce((sum, { TotalPages }) => sum + Number(TotalPages ?? 0), 0)
        if (pagesNow > pages) lastPageAt = performance.now()
        pages = pagesNow
      } catch {
        // The spooler does not answer now.
      }
    }
    const isEnded = await viewer.kill()
    const text = `[AutoPrintQueueHandlerV2] 打印提交超时(${PAGE_LIMIT_MS}ms)，结束打印进程${isEnded ? '成功' : '失败'}，打印机:`
    logError(LOG_ACTIONS.PRINT_SUBMIT_ERROR, text, printerName)
    if (isSpooled) return { success: true }
    return { success: false, error: t('main.terr.submitTimeout'), hasRun: true }
  },

  _translateSubmitError(this: Handler, printerName: string, reason: string): string {
    const text = reason.includes('EPERM') ? t('main.terr.spawnEperm') : reason
    return this._formatErrorMessage(printerName, text)
  },
}

async function handOver(
  handler: Handler,
  filePath: string,
  printerName: string,
  settings: PrintSettings,
  note?: HandOver,
): Promise<PrintSubmitResult> {
  const before = await handler._captureJobIdsNative(printerName)
  const arrivals = await watchArrivals(handler, printerName)
  try {
    await note?.begins(filePath)
    const printing = startPrinting(filePath, printerName, settings)
    if (!printing) return { success: false, error: '无可用的打印模块' }
    const job = new SubmittedJob(before, filePath, arrivals)
    job.handOver = note
    const end = await handler._racePrintSubmitTimeout(printing.viewer, printerName, job)
    if (!end.success) return await giveUp(handler, printerName, job, end)
    const submitSnapshotIds = before && job
    job.isLatest = true
    const jobEntered = await handler._waitPrintJobEnterQueue(printerName, submitSnapshotIds)
    job.isLatest = false
    await note?.isWhole(job.ids)
    return { success: true, jobName: printing.jobName, submitSnapshotIds, jobEntered }
  } finally {
    arrivals?.close()
  }
}

async function watchArrivals(
  handler: Handler,
  printerName: string,
): Promise<JobArrivals | undefined> {
  try {
    return await handler._printersNativeModule?.watchArrivals?.(printerName)
  } catch {
    return undefined
  }
}

/** Undefined: there is nothing to print with. */
function startPrinting(
  filePath: string,
  printerName: string,
  settings: PrintSettings,
): { viewer: ViewerRun; jobName?: string } | undefined {
  const print = findPreferredTool()
  if (print) {
    const options = buildPrimaryPrintOptions(filePath, printerName, ...settings)
    return { viewer: print(options), jobName: options.jobName }
  }
  const printFile = findFallbackTool()
  if (printFile) {
    return { viewer: printFile(filePath, buildFallbackPrintOptions(printerName, ...settings)) }
  }
  logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, '[AutoPrintQueueHandlerV2] 备用打印模块加载失败')
  return undefined
}

/** Ends a submission that came to nothing or to half a job, which must not print beside the next try. */
async function giveUp(
  handler: Handler,
  printerName: string,
  job: SubmittedJob,
  { error: reason, hasRun }: Extract<ViewerEnd, { success: false }>,
): Promise<SubmitFailure> {
  const isGone =
    !hasRun ||
    (!(await hasLeft(handler, printerName, job)) && (await removeJob(handler, printerName, job)))
  if (isGone) await job.handOver?.isTakenBack()
  return toFailure(handler, printerName, reason || t('main.terr.submitFailed'), !isGone)
}

/** The printer got it and is through with it before anybody saw it: most likely it lies in the tray. */
async function hasLeft(handler: Handler, printerName: string, job: SubmittedJob): Promise<boolean> {
  job.isLatest = true
  try {
    const listed = job.find(
      (await handler._printersNativeModule?.listActiveJobs(printerName)) ?? [],
    )
    return job.hasEntered && !listed.length
  } catch {
    return false
  }
}

/** A viewer that ends with an error has not reached the printer. */
function toFailure(
  handler: Handler,
  printerName: string,
  reason: string,
  isPrinterError: boolean,
): SubmitFailure {
  const isRefused = reason.includes('Command failed')
  const text = isRefused ? t('main.terr.connectFailed') : reason
  const error = handler._translateSubmitError(printerName, text)
  return { success: false, error, isPrinterError: isRefused || isPrinterError }
}
