import { t } from '../../shared/messages'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { completeItem, countRetry, failItem } from './item-states'
import type { PrintRun } from './print-run'
import type { JobConfirmResult, PrintSubmitResult, TaskPrintJob } from './types'

/** A document of the print list, and what became of it. */
export interface Submission {
  job: TaskPrintJob
  result: PrintSubmitResult
  /** runs since the job was accepted */
  jobConfirmPromise: Promise<JobConfirmResult> | undefined
}

/** Waits for the jobs and gives every document its state. True: the printer has failed one of them. */
export async function settleSubmissions(
  handler: Handler,
  run: PrintRun,
  submissions: Submission[],
) {
  const { task, printerName } = run
  const confirmations = await Promise.all(submissions.map((each) => each.jobConfirmPromise))
  const faults = submissions.map((each, index) => settle(handler, run, each, confirmations[index]))
  const accepted = submissions.filter(({ job, result }) => job.orderItem && result.success)
  task.printed_items = (task.printed_items ?? 0) + accepted.length
  const isPrinterFault = faults.includes(true)
  if (isPrinterFault) {
    const text = `[AutoPrintQueueHandlerV2] 任务 ${task.id} 打印机 ${printerName} 打印失败，计入熔断`
    logWarn(LOG_ACTIONS.TASK_EXEC_WARN, text)
  }
  return isPrinterFault
}

/** Decides how this run has ended for one document. True: the printer has failed. */
function settle(
  handler: Handler,
  { task, printerName }: PrintRun,
  { job: { orderItem }, result }: Submission,
  confirmation: JobConfirmResult | undefined,
): boolean {
  const isRefused = !result.success && result.isPrinterError === true
  if (!orderItem) {
    // A job that fails is deleted: the next run has to print the cover.
    if (result.success && !handler._isConfirmedJobFailure(confirmation)) {
      task.pickup_code_printed = true
    }
  } else if (isRefused) {
    failItem(orderItem, result.error, 'printer_related')
  } else if (!result.success) {
    countRetry(orderItem, result.error)
  } else if (handler._isConfirmedJobFailure(confirmation)) {
    const text = `[AutoPrintQueueHandlerV2] 订单项 ${orderItem.order_item_id} 作业确认失败:`
    logError(LOG_ACTIONS.TASK_EXEC_ERROR, text, confirmation)
    const reason = t('main.status.itemFailed')
    const message = handler._formatErrorMessage(printerName, reason, task.target_printer_alias)
    failItem(orderItem, message, 'printer_related')
    return true
  } else completeItem(orderItem)
  return isRefused
}
