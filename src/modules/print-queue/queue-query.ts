import { notBuilt } from '../../shared/not-built'
import type { ArchiveEntry, QueueBoard, RecordsData } from '../../shared/records/queue-data'
import type { QueueReply } from '../../shared/records/queue-replies'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'

export type DeletedTaskType =
  'received' | 'success' | 'completed' | 'partial' | 'partial_completed' | 'failed'

/** What the print board shows and what its buttons do. */
export const queueQuery = {
  getQueueStatusV2(this: Handler): QueueBoard {
    return notBuilt('getQueueStatusV2')
  },
  getPrintRecords(this: Handler, ...args: [type?: string]): ArchiveEntry[] | RecordsData {
    return notBuilt('getPrintRecords', args)
  },
  clearRecords(this: Handler, ...args: [type?: string]): Promise<QueueReply> {
    return notBuilt('clearRecords', args)
  },
  retryAllFailedItems(this: Handler, ...args: [taskId: string]): Promise<QueueReply> {
    return notBuilt('retryAllFailedItems', args)
  },
  retryPartialFailedItems(this: Handler, ...args: [taskId: string]): Promise<QueueReply> {
    return notBuilt('retryPartialFailedItems', args)
  },
  moveTaskToTop(this: Handler, ...args: [taskId: string]): Promise<QueueReply> {
    return notBuilt('moveTaskToTop', args)
  },
  deleteQueueTask(
    this: Handler,
    ...args: [taskId: string, taskType: DeletedTaskType | string]
  ): Promise<QueueReply> {
    return notBuilt('deleteQueueTask', args)
  },
}
