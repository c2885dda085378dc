import type { PrintTask } from '../../shared/records/print-task'
import type { QueueData } from '../../shared/records/queue-data'
import { getOrderAbandon } from '../order/order-abandon'
import type { UnifiedQueueManager } from '../unified-queue-manager'

export type TaskResult =
  { success: true; taskId?: string } | { success: false; error: string; reason?: 'task_processing' }

export interface RemoveOptions {
  /** the cloud is not told that this terminal gives the order up */
  skipAbandon?: boolean
  /** also while the task prints */
  allowProcessing?: boolean
}

const NOT_QUEUED = { success: false, error: '任务不存在' } as const

/**
 * Changes of the queue. Each makes its whole change in memory before it first waits, so no lock is
 * needed; it fails when the file could not be written, and memory then keeps the change.
 */
export const queueChanges = {
  /** Adds a task at the end, or lays its fields over the queued task with the same id. */
  async addTask(this: UnifiedQueueManager, task: PrintTask): Promise<TaskResult> {
    addOrMerge(this.queue, task)
    await this.queueFile.save()
    this.notifyQueueUpdate()
    return { success: true, taskId: task.id }
  },

  async addTasks(
    this: UnifiedQueueManager,
    tasks: PrintTask[],
  ): Promise<{ addedCount: number; updatedCount: number }> {
    const addedCount = tasks.filter((task) => addOrMerge(this.queue, task) === 'added').length
    if (tasks.length) {
      await this.queueFile.save()
      this.notifyQueueUpdate()
    }
    return { addedCount, updatedCount: tasks.length - addedCount }
  },

  async updateTask(
    this: UnifiedQueueManager,
    taskId: string,
    updates: Partial<PrintTask>,
  ): Promise<TaskResult> {
    const index = this.queue.findIndex((task) => task.id === taskId)
    const task = this.queue[index]
    if (!task) return NOT_QUEUED
    this.queue[index] = { ...task, ...updates }
    await this.queueFile.save()
    this.notifyQueueUpdate()
    return { success: true }
  },

  async removeTask(
    this: UnifiedQueueManager,
    taskId: string,
    { skipAbandon = false, allowProcessing = false }: RemoveOptions = {},
  ): Promise<TaskResult> {
    const index = this.queue.findIndex((task) => task.id === taskId)
    const task = this.queue[index]
    if (!task) return NOT_QUEUED
    if (task.status === 'processing' && !allowProcessing) {
      return { success: false, reason: 'task_processing', error: '任务正在打印中，无法删除' }
    }
    if (!skipAbandon) reportAbandoned(task)
    this.removedTasks.add(task)
    this.queue.splice(index, 1)
    await this.queueFile.save()
    this.notifyQueueUpdate()
    return { success: true }
  },

  /** Replaces the whole queue. The caller tells the page. */
  async writeQueueData(this: UnifiedQueueManager, data: QueueData): Promise<TaskResult> {
    this.syncQueueData(data?.queue)
    await this.queueFile.save()
    return { success: true }
  },

  /** Replaces the queue in memory only, for a caller that has written the file itself. */
  syncQueueData(this: UnifiedQueueManager, queue?: PrintTask[]): void {
    this.queue = Array.isArray(queue) ? queue : []
  },
}

function addOrMerge(queue: PrintTask[], task: PrintTask): 'added' | 'merged' {
  const index = queue.findIndex(({ id }) => id === task.id)
  if (index >= 0) {
    queue[index] = { ...queue[index], ...task }
    return 'merged'
  }
  task.status ||= 'received'
  task.createdAt ||= new Date().toISOString()
  queue.push(task)
  return 'added'
}

/** The cloud can give an order that was not finished here to another terminal. */
function reportAbandoned(task: PrintTask) {
  if (task.status && task.status !== 'received' && task.status !== 'processing') return
  try {
    const outbox = getOrderAbandon()
    outbox.addAbandon(task.order_id, 'manual_remove', task.order_sn || '')
    outbox.flushPending().catch(() => {})
  } catch (error) {
    console.error('[UnifiedQueueManager] The cloud was not told of a removed task:', error)
  }
}
