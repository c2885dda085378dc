import type { PrintTask } from '../../shared/records/print-task'
import { within } from '../../shared/time-limit'
import { LOG_ACTIONS } from '../base/log-actions'
import { logWarn } from '../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { logQueueFault } from './queue-fault'
import { writeBack } from './task-end'
import { giveTurn } from './turns'
import type { TakenTask, TaskExecutionResult } from './types'

const PROBE_FAILURE_PAUSE_MS = 5000
/** A slow disk does not cost an order its place: the printer waits so long for the rest of it. */
const RETURN_LIMIT_MS = 10_000

/** Has a taken task printed and sees to its outcome. Gives the pause before the printer's next task. */
export async function runTask(handler: Handler, taken: TakenTask): Promise<number> {
  const { task, printerName } = taken
  const outcome = await execute(handler, taken)
  giveTurn(handler, taken, outcome)
  if (outcome.backgroundConfirm) {
    const text = `打印机"${printerName}"任务 ${task.id} 提交成功（作业已进队），终态确认转入后台，放行下一单`
    logWarn(LOG_ACTIONS.TASK_EXEC_WARN, `[AutoPrintQueueHandlerV2] ${text}`)
    const confirmation = followConfirmation(handler, task, outcome.confirmPromise)
    if (outcome.hang === 'stuck') await within(RETURN_LIMIT_MS, confirmation, undefined)
  } else {
    try {
      count(handler, printerName, outcome)
      await keepOutcome(handler, task, outcome)
    } finally {
      await handler._finalizeBackgroundTask(task)
    }
  }
  // Meanwhile nobody holds the task: the operator can delete it.
  const couldLook = outcome.errorType !== 'probe_failed'
  return couldLook ? handler._taskIntervalDelayMs(outcome) : PROBE_FAILURE_PAUSE_MS
}

type Outcome = Omit<TaskExecutionResult, 'errorType'> & { errorType?: string }

async function execute(handler: Handler, taken: TakenTask): Promise<Outcome> {
  const { taskIndex, task, queueData, printerName } = taken
  try {
    return await handler.executePrintTaskWithQueue(taskIndex, task, queueData, printerName)
  } catch (error) {
    logQueueFault('执行任务异常:', error)
    return { success: false, error: (error as Error).message, errorType: 'exception' }
  }
}

/** For the printer's breaker and for the shopkeeper's ears. */
function count(handler: Handler, printerName: string, outcome: Outcome) {
  const { success, needsRetry, errorType = 'unknown' } = outcome
  if (success) return handler._recordPrintSuccess(printerName)
  if (needsRetry) return
  handler._recordPrintFailure(printerName, errorType)
  handler._triggerPrinterAlert(printerName, errorType)
}

/**
 * What the run achieved goes into the queue. An archived task has left it: should it stand there, it has come
 * back meanwhile and is to be printed again.
 */
async function keepOutcome(handler: Handler, task: PrintTask, { taskRemoved }: Outcome) {
  try {
    if (!taskRemoved) await handler.queueManager?.changeQueue((queue) => writeBack(queue, task))
  } catch (error) {
    logQueueFault('保存队列数据失败:', error)
  }
}

/**
 * A task that still stands in the queue when its confirmation has ended was held until now, so the
 * printer's loop passed over it and may be gone. After a fault nobody is sent for it: it could print again
 * and again.
 */
export async function followConfirmation(
  handler: Handler,
  task: PrintTask,
  confirmation: TaskExecutionResult['confirmPromise'],
) {
  const end = await confirmation?.catch(() => null)
  await handler._finalizeBackgroundTask(task)
  const hasFailed = !end?.success && !end?.taskRemoved
  if (hasFailed || handler.isPaused || !handler.queueManager?.getTask(task.id)) return
  await handler.startAllPrinterQueues()
}
