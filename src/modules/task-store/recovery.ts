import type { PrintTask } from '../../shared/records/print-task'
import type { ArchiveEntry, ResetTaskInfo } from '../../shared/records/queue-data'
import type { UnifiedQueueManager } from '../unified-queue-manager'
import { archivedIds } from './archived-ids'

export type RecoveryResult =
  | { success: true; processingReset: number; resetTasksInfo: ResetTaskInfo[] }
  | { success: false; error: string }

export interface StoreStats {
  queue: { total: number; received: number; processing: number }
  records: { success: number; partial: number; failed: number }
  total: number
}

export interface StoreStatus {
  received: PrintTask[]
  completed: ArchiveEntry[]
  partialCompleted: ArchiveEntry[]
  failed: ArchiveEntry[]
  total: StoreStats
}

/** Repairs after a stop of the program, and the lists and counts of the print board. */
export const recovery = {
  /** Lets the tasks that were printing when the program last stopped wait again. */
  async syncOfflineTasks(this: UnifiedQueueManager): Promise<RecoveryResult> {
    try {
      this.reloadFromFiles()
      // A stop between the two writes of an archiving leaves a finished task in the queue.
      const dropped = await this._dropArchivedTasks()
      const archived = archivedIds(this.records)
      const interrupted = this.queue.filter(
        (task) => task.status === 'processing' && !archived.has(task.id),
      )
      for (const task of interrupted) {
        task.status = 'received'
        task.wasProcessing = true
      }
      if (interrupted.length || dropped.length) await this.queueFile.save()
      this.notifyQueueUpdate()
      this.notifyRecordsUpdate()
      return {
        success: true,
        processingReset: interrupted.length,
        resetTasksInfo: interrupted.map(describeTask),
      }
    } catch (error) {
      return { success: false, error: (error as Error).message }
    }
  },

  /** Runs every 5 minutes: archived tasks leave the queue, failed writes are tried again. */
  async _checkConsistency(this: UnifiedQueueManager): Promise<void> {
    try {
      const dropped = await this._dropArchivedTasks()
      for (const { id } of dropped) {
        console.warn(`[UnifiedQueueManager] Task ${id} was archived, but still queued`)
      }
      if (dropped.length) {
        this.queueFile.noteChange()
        this.notifyQueueUpdate()
      } else {
        console.log('[UnifiedQueueManager] The queue and the records agree')
      }
      await this.queueFile.flush()
    } catch (error) {
      console.error('[UnifiedQueueManager] The consistency check failed:', error)
    }
  },

  stopConsistencyCheck(this: UnifiedQueueManager): void {
    clearInterval(this.consistencyCheckTimer)
    this.consistencyCheckTimer = undefined
  },

  /** A task may leave the queue only when its record is on disk; until then it stays in both. */
  async _dropArchivedTasks(this: UnifiedQueueManager): Promise<PrintTask[]> {
    if (this.recordsFile.isUnsaved) await this.recordsFile.flush()
    if (this.recordsFile.isUnsaved) return []
    const archived = archivedIds(this.records)
    const dropped = this.queue.filter((task) => archived.has(task.id))
    if (dropped.length) this.queue = this.queue.filter((task) => !archived.has(task.id))
    return dropped
  },

  getStats(this: UnifiedQueueManager): StoreStats {
    const { success, partial, failed } = this.records
    const records = { success: success.length, partial: partial.length, failed: failed.length }
    const total = this.queue.length
    return {
      queue: {
        total,
        received: this.queue.filter(isWaiting).length,
        processing: this.queue.filter((task) => task.status === 'processing').length,
      },
      records,
      total: total + records.success + records.partial + records.failed,
    }
  },

  getFullStatus(this: UnifiedQueueManager): StoreStatus {
    const { success, partial, failed } = this.records
    return {
      received: this.queue.filter((task) => isWaiting(task) || task.status === 'processing'),
      completed: success,
      partialCompleted: partial,
      failed,
      total: this.getStats(),
    }
  },

  getTasksToRecover(this: UnifiedQueueManager): PrintTask[] {
    return this.queue.filter(
      ({ status, wasProcessing }) =>
        status === 'received' || status === 'processing' || wasProcessing,
    )
  },

  markTaskRecovered(this: UnifiedQueueManager, taskId: string): boolean {
    const task = this.getTask(taskId)
    delete task?.wasProcessing
    return Boolean(task)
  },
}

const isWaiting = ({ status }: PrintTask) => !status || status === 'received'

const describeTask = (task: PrintTask): ResetTaskInfo => ({
  id: task.id,
  orderNo: task.order_no || task.orderNo || task.order_sn || '',
  orderSn: task.order_sn || '',
})
