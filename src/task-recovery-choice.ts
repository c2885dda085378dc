import { showTaskRecoveryDialog } from './main/closing/task-recovery'
import type { PrintQueueHandler } from './main/collaborators'
import type { ResetTaskInfo } from './shared/records/queue-data'
import { within } from './shared/time-limit'
import { isEnding } from './shell-state'

const RUNNING_TASKS_LIMIT_MS = 90_000
const RUNNING_TASKS_POLL_MS = 500
const DELETE = 0
/** The other orders do not wait for one whose printer has to give a half document back first. */
const LONGEST_WAIT_MS = 5000

/**
 * Asks what becomes of the tasks that were printing at the last stop, and carries it out. False when
 * nothing was decided: the tasks keep their mark, and the next window or start asks again.
 */
export async function offerTaskRecovery(
  handler: PrintQueueHandler,
  tasks: ResetTaskInfo[],
): Promise<boolean> {
  const names = tasks.map((task) => String(task.orderNo || task.orderSn || task.id))
  const choice = await showTaskRecoveryDialog(names)
  // A countdown that runs out while the program ends is nobody's answer.
  if (choice === null || (choice !== DELETE && isEnding())) return false
  await theirPrintsEnd(handler, tasks)
  // All at once, the tasks would be gone before the last notice to the cloud is written.
  for (const { id } of tasks) {
    // The store holds the change already, and goes on trying to write it.
    const ended = handler.endInterruption(id, choice !== DELETE).catch((error) => {
      console.warn(`[Main] the recovery answer for ${id} is not on disk yet:`, error)
    })
    await within(LONGEST_WAIT_MS, ended, undefined)
  }
  return true
}

/**
 * After a window rebuild a print loop may have taken one of these very tasks meanwhile. Its write-back
 * would bring a deleted task back to life.
 */
async function theirPrintsEnd(handler: PrintQueueHandler, tasks: ResetTaskInfo[]) {
  const until = Date.now() + RUNNING_TASKS_LIMIT_MS
  while (tasks.some((task) => handler._isTaskBeingExecuted(task.id))) {
    if (Date.now() >= until) {
      console.warn('[Main] a task still prints, the recovery answer is applied all the same')
      return
    }
    await new Promise((resolve) => setTimeout(resolve, RUNNING_TASKS_POLL_MS))
  }
}
