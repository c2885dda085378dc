import { notBuilt } from '../../shared/not-built'
import type { PrintTask } from '../../shared/records/print-task'

export interface QueueOrderOptions {
  /** an interrupted task goes first */
  preferProcessing?: boolean
  useAddedAtFallback?: boolean
}

/** The order in which tasks print, for `sort`. */
export function compareQueueTasks(
  ...args: [a: PrintTask, b: PrintTask, options?: QueueOrderOptions]
): number {
  return notBuilt('compareQueueTasks', args)
}

/** A printer's waiting tasks, and the rest. */
export function partitionQueueByPrinter(
  ...args: [queue: readonly PrintTask[] | undefined, printerName: string, excludeTaskId?: string]
): { drained: PrintTask[]; remaining: PrintTask[] } {
  return notBuilt('partitionQueueByPrinter', args)
}
