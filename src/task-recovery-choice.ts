import { showTaskRecoveryDialog } from './main/task-recovery'
import type { UnifiedQueueManager } from './modules/unified-queue-manager'
import type { ResetTaskInfo } from './shared/records/queue-data'
import { shellState } from './shell-state'

const RUNNING_TASKS_LIMIT_MS = 90_000
const RUNNING_TASKS_POLL_MS = 500
const DELETE = 0

/** Asks what becomes of the tasks that were printing at the last stop; settles when it is carried out. */
export async function offerTaskRecovery(store: UnifiedQueueManager, tasks: ResetTaskInfo[]) {
  try {
    const names = tasks.map((task) => String(task.orderNo || task.orderSn || task.id))
    await applyTaskRecoveryChoice(await showTaskRecoveryDialog(names), store, tasks)
  } catch (error) {
    console.warn('[Main] the interrupted tasks keep waiting:', error)
  }
}

async function applyTaskRecoveryChoice(
  choice: number,
  store: UnifiedQueueManager,
  tasks: ResetTaskInfo[],
) {
  await runningTasksEnd()
  for (const { id } of tasks) {
    try {
      if (choice === DELETE) await store.removeTask(id)
      else await store.updateTask(id, { wasProcessing: false })
    } catch (error) {
      // The store holds the change already; the other tasks must get theirs too.
      console.warn(`[Main] the recovery answer for ${id} is not on disk yet:`, error)
    }
  }
}

/**
 * After a window rebuild a print loop may be working on one of these very tasks. Its write-back would
 * bring a deleted task back to life.
 */
async function runningTasksEnd() {
  const until = Date.now() + RUNNING_TASKS_LIMIT_MS
  while (shellState.autoPrintQueueHandler?.currentlyPrintingTasks?.size) {
    if (Date.now() >= until) {
      console.warn('[Main] a task still prints, the recovery answer is applied all the same')
      return
    }
    await new Promise((resolve) => setTimeout(resolve, RUNNING_TASKS_POLL_MS))
  }
}
