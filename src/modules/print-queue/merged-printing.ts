import { t } from '../../shared/messages'
import type { OrderItemErrorType } from '../../shared/records/print-task'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { endInBackground } from './background-end'
import { HandOver } from './hand-over'
import { announceStart, completeItem, failItem, itemsOf, reportEnds } from './item-states'
import type { PrintRun } from './print-run'
import { estimateMergedJob, waitForRest } from './printing-time'
import { submitWithRetries } from './submit-with-retries'
import type { JobSnapshot, PrintSubmitResult, TaskExecutionResult, TaskPrintJob } from './types'

const withItem = (jobs: TaskPrintJob[]) => jobs.filter(({ orderItem }) => orderItem)

/** Prints all documents of a task as one job, which succeeds or fails for all of them. */
export const mergedPrinting = {
  async _printMergedFile(
    this: Handler,
    run: PrintRun,
    mergedFile: string,
    printJobs: TaskPrintJob[],
  ): Promise<TaskExecutionResult> {
    const takeBacks = printJobs.map((job) => announceStart(this, run.task, job))
    const startedAt = performance.now()
    const submission = await this._submitMergedPdfWithRetry(run, mergedFile, printJobs)
    if (!submission.success) {
      const { error, isPrinterError, isUnsent } = submission
      const text = `[AutoPrintQueueHandlerV2] 任务 ${run.task.id} 合并文件提交失败:`
      logError(LOG_ACTIONS.TASK_EXEC_ERROR, text, error)
      if (isUnsent) for (const takeBack of takeBacks) takeBack()
      const errorType = isPrinterError || isUnsent ? 'printer_related' : 'print_error'
      return this._failMergedTaskAndArchive(run, printJobs, error, errorType)
    }
    const { submitSnapshotIds, jobEntered } = submission
    return run.goesOnInBackground(
      jobEntered.entered,
      this._confirmMergedJobInBackground(run, printJobs, submitSnapshotIds, startedAt),
    )
  },

  /** All items have the settings of the first; without a paper of its own the printer's counts. */
  _submitMergedPdfWithRetry(
    this: Handler,
    run: PrintRun,
    mergedFile: string,
    printJobs: TaskPrintJob[],
  ): Promise<PrintSubmitResult> {
    return submitWithRetries(`任务 ${run.task.id} 合并文件`, () => {
      const [first = {}] = itemsOf(printJobs)
      const { colorMode, duplexMode, paperSize } = this._resolvePrintParams(first)
      const paper = paperSize || first.paper_size
      const settings = [1, colorMode, duplexMode, paper] as const
      const note = new HandOver(this, run, printJobs)
      return this._submitPrintJob(mergedFile, run.printerName, ...settings, note)
    })
  },

  /** Never fails. */
  _confirmMergedJobInBackground(
    this: Handler,
    run: PrintRun,
    printJobs: TaskPrintJob[],
    submitSnapshotIds: JobSnapshot,
    startedAt: number,
  ): Promise<TaskExecutionResult> {
    const { task, printerName } = run
    const name = `[AutoPrintQueueHandlerV2] 任务 ${task.id} 打印机 ${printerName} 合并作业`
    return endInBackground(this, run, async () => {
      const confirmation = await this._confirmPrintJobAfterSubmit(printerName, submitSnapshotIds, 1)
      const isPrinterFault = this._isConfirmedJobFailure(confirmation)
      // At once: the job outlasts a power cut in the spooler, and must not print a second time.
      if (!isPrinterFault) await storeAsPrinted(this, run, printJobs)
      await waitForRest(estimateMergedJob(printJobs), startedAt)
      if (isPrinterFault) {
        logError(LOG_ACTIONS.TASK_EXEC_ERROR, `${name}确认失败:`, confirmation)
        const type = 'printer_related'
        const result = await this._failMergedTaskAndArchive(run, printJobs, '', type)
        return { result: { ...result, errorType: type }, isPrinterFault }
      }
      if (!confirmation.confirmed) {
        logWarn(LOG_ACTIONS.TASK_EXEC_WARN, `${name}未能确认，按完成处理:`, confirmation.reason)
      }
      return { result: await this._completeMergedTask(run, printJobs), isPrinterFault }
    })
  },

  /** Each item is reported twice: with the cause, and once more as the printer's failure, which stays. */
  async _failMergedTaskAndArchive(
    this: Handler,
    run: PrintRun,
    printJobs: TaskPrintJob[],
    reason: string,
    errorType: OrderItemErrorType,
  ): Promise<TaskExecutionResult> {
    const { task, printerName } = run
    const text = t('main.queue.mergeFailed')
    const message = this._formatErrorMessage(printerName, reason || text, task.target_printer_alias)
    const items = itemsOf(printJobs)
    for (const item of items) failItem(item, message, errorType)
    await this._writeBackFallbackTaskState(task, { reportsDue: true })
    await reportEnds(this, task, items)
    await this._reportPrintErrorsBatch(withItem(printJobs), task, message)
    return run.archive(this, { success: false, message: text })
  },

  async _completeMergedTask(
    this: Handler,
    run: PrintRun,
    printJobs: TaskPrintJob[],
  ): Promise<TaskExecutionResult> {
    const { task } = run
    const items = withItem(printJobs)
    if (items.length < printJobs.length) this.notifyPickupCodeStatusChanged(task, 'completed')
    await this._updateMergedItemsStatusBatch(items, task)
    return run.archive(this, { success: true, message: t('main.queue.mergeSuccess') })
  },
}

async function storeAsPrinted(handler: Handler, { task }: PrintRun, printJobs: TaskPrintJob[]) {
  for (const { orderItem } of printJobs) {
    if (orderItem) completeItem(orderItem)
    else task.pickup_code_printed = true
  }
  task.printed_items = task.total_items
  await handler._writeBackFallbackTaskState(task, { reportsDue: true })
}
