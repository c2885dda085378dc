import { notBuilt } from '../../shared/not-built'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'

/** Failed tasks come back: by the clock, and when their printer has recovered. */
export const failedRetry = {
  enableFailedRetry(this: Handler, ...args: [hours: number]): void {
    notBuilt('enableFailedRetry', args)
  },
  pauseFailedRetry(this: Handler): void {
    notBuilt('pauseFailedRetry')
  },
  configFailedRetry(this: Handler, ...args: [hours: number]): void {
    notBuilt('configFailedRetry', args)
  },
  getFailedRetryStatus(this: Handler): { enabled: boolean; intervalHours: number } {
    return notBuilt('getFailedRetryStatus')
  },
  retryAllFailedTasks(this: Handler): Promise<{ success: boolean; message?: string }> {
    return notBuilt('retryAllFailedTasks')
  },
  stopFailedRetry(this: Handler): void {
    notBuilt('stopFailedRetry')
  },
  /** Gives the number of tasks that wait again. */
  _reviveFailedTasksForPrinter(
    this: Handler,
    ...args: [printerName: string, reason?: string]
  ): Promise<number> {
    return notBuilt('_reviveFailedTasksForPrinter', args)
  },
}
