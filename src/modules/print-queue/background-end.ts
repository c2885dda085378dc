import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { PrintRun } from './print-run'
import { endFaultyRun } from './run-fault'
import type { PrinterVerdict, TaskExecutionResult } from './types'

interface Ending {
  result: TaskExecutionResult
  printer: PrinterVerdict
}

/**
 * Sees submitted jobs through while the printer's loop goes on to its next task. Whatever happens, the task is
 * released, once. Never fails.
 */
export async function endInBackground(
  handler: Handler,
  run: PrintRun,
  settle: () => Promise<Ending>,
): Promise<TaskExecutionResult> {
  // Windows has copied them. A rush of orders that waits for paper would fill the disk.
  run.deleteFiles()
  let result: TaskExecutionResult | undefined
  try {
    const ending = await settle()
    result = ending.result
    countOutcome(handler, run.printerName, ending.printer)
  } catch (error) {
    const text = `[AutoPrintQueueHandlerV2] 任务 ${run.task.id} 后台确认异常:`
    logError(LOG_ACTIONS.TASK_EXEC_ERROR, text, error)
    // A settled task may have left the queue, and even be back: it is touched no more.
    result ??= await releaseToQueue(handler, run, error)
  }
  await handler._finalizeBackgroundTask(run.task)
  return result
}

/**
 * One jam fails many waiting jobs. They are not counted one by one: the breaker would keep their orders back
 * after the printer has recovered.
 */
function countOutcome(handler: Handler, printerName: string, verdict: PrinterVerdict) {
  if (verdict === 'works') handler._recordPrintSuccess(printerName)
  if (verdict === 'fails') handler._recordPrintFailure(printerName, 'printer_related')
  if (verdict === 'fails' || verdict === 'unfit') {
    handler._triggerPrinterAlert(printerName, 'printer_related')
  }
}

/** What has been printed stays printed; the rest waits for the printer's next loop. */
async function releaseToQueue(
  handler: Handler,
  run: PrintRun,
  fault: unknown,
): Promise<TaskExecutionResult> {
  const waiting: TaskExecutionResult = { success: false, taskRemoved: false }
  try {
    const result = await endFaultyRun(handler, run, fault)
    if (result.taskRemoved) return result
    await handler._writeBackFallbackTaskState(run.task, { status: 'received' })
    return { ...waiting, ...result }
  } catch {
    // The first fault is in the log. The task waits as it stands.
    return waiting
  }
}
