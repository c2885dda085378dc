import { notBuilt } from '../../shared/not-built'
import type { PrintTask } from '../../shared/records/print-task'
import type { QueueData } from '../../shared/records/queue-data'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { FinalStatus, TaskExecutionResult } from './types'

/** Carries one taken task through: gate, files, preparation, submission, and what follows in the background. */
export const taskExecute = {
  /** Works on the copies that the loop took. Only its first notice to the page may make it fail. */
  executePrintTaskWithQueue(
    this: Handler,
    ...args: [taskIndex: number, task: PrintTask, queueData: QueueData, printerName: string]
  ): Promise<TaskExecutionResult> {
    return notBuilt('executePrintTaskWithQueue', args)
  },
  /** Never call it while holding the queue's lock. */
  _archiveTaskWithStats(this: Handler, ...args: [task: PrintTask]): Promise<FinalStatus> {
    return notBuilt('_archiveTaskWithStats', args)
  },
}
