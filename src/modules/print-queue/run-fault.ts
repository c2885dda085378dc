import { t } from '../../shared/messages'
import { stringifyArg } from '../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { PrintRun } from './print-run'
import { isScriptError } from './queue-fault'
import type { TaskExecutionResult } from './types'

const MOST_FAULTY_RUNS = 3

/**
 * How a run ends that met an unexpected fault. The task stays queued and comes first again, so one that
 * stumbles every time would stop its printer for ever: the third time it ends like one with damaged files.
 */
export async function endFaultyRun(
  handler: Handler,
  run: PrintRun,
  fault: unknown,
): Promise<TaskExecutionResult> {
  const { task } = run
  const error = stringifyArg(fault)
  task.faultyRuns = (task.faultyRuns ?? 0) + 1
  const errorType = isScriptError(fault) ? 'order_related' : undefined
  if (task.faultyRuns < MOST_FAULTY_RUNS) return { success: false, error, errorType }
  const errors = handler
    ._collectPendingOrderItems(task)
    .pendingOrderItems.map((orderItem, itemIndex) => ({
      orderItem,
      itemIndex,
      errorCode: 'unexpected_fault',
      errorMessage: t('main.status.itemFailed'),
      detectedAt: new Date().toISOString(),
    }))
  await handler._reportFileErrorsToBackend(errors, task)
  return run.archive(handler, { success: false, error, errorType: 'order_related' })
}
