import { t } from '../../shared/messages'
import type { PrintTask, PrintTaskStatus } from '../../shared/records/print-task'
import type { PauseReply, QueueReply, QueueStatus } from '../../shared/records/queue-replies'
import type { TerminalSocketClient } from '../../terminal-socket-client'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { UnifiedQueueManager } from '../unified-queue-manager'
import { lookOutForRecoveries } from './printer-gate/missed-recovery'
import { logQueueFault } from './queue-fault'

/** Starts, pauses and ends the printing, and keeps the order link's view of the tasks in step. */
export const queueLifecycle = {
  setWebSocketClient(this: Handler, client: TerminalSocketClient): void {
    this.wsClient = client
  },

  /** The client, when it offers its task list. */
  _getTerminalClient(this: Handler): TerminalSocketClient | null {
    return this.wsClient?.printQueue ? this.wsClient : null
  },

  /** Nobody may take, delete, fail or set back a task that a loop prints or that is still being confirmed. */
  _isTaskBeingExecuted(this: Handler, taskId: string): boolean {
    return this._heldTasks.isHeld(taskId)
  },

  /**
   * For a task that has ended here: the cloud gets no notice that it was given up. Never for an archived
   * one, which has left the queue by that and may have come back. Both give false without a client.
   * Nobody calls them yet.
   */
  syncMemoryQueue(this: Handler, taskId: string): boolean {
    const options = { skipAbandon: true, allowProcessing: true }
    return tellClient(this, '同步内存队列失败:', (store) => store.removeTask(taskId, options))
  },
  syncTaskToMemoryQueue(this: Handler, taskId: string, updates: Partial<PrintTask>): boolean {
    return tellClient(this, '同步任务到内存队列失败:', (store) => store.updateTask(taskId, updates))
  },

  /**
   * Ends a pause, too: whoever only means to wake the printers calls `startAllPrinterQueues`, and leaves a paused
   * queue alone. While the program ends nothing begins.
   */
  start(this: Handler): QueueReply {
    this.isPaused = this.hasEnded
    this.hasRun = true
    void this.startAllPrinterQueues()
    lookOutForRecoveries(this)
    return { success: true, message: t('main.queue.queueStarted') }
  },

  /** What is being printed is printed to its end. */
  pause(this: Handler): QueueReply {
    this.isPaused = true
    return { success: true, message: t('main.queue.queuePaused') }
  },

  pauseQueue(this: Handler): PauseReply {
    const processingTasks = [...this.currentlyPrintingTasks].map(([printerName, task]) => ({
      id: task.id,
      orderNo: task.order_no || task.orderNo,
      printerName,
    }))
    return { ...this.pause(), processingTasks, hasProcessingTasks: processingTasks.length > 0 }
  },

  resumeQueue(this: Handler): QueueReply {
    this.start()
    return { success: true, message: t('main.queue.queueResumed') }
  },

  getQueueStatus(this: Handler): QueueStatus {
    const { queue } = this.readQueueFile()
    const count = (...states: (PrintTaskStatus | '')[]) =>
      queue.filter((task) => states.includes(task.status ?? '')).length
    return {
      isPaused: this.isPaused,
      total: queue.length,
      received: count('received', ''),
      processing: count('processing'),
      completed: count('completed'),
      failed: count('failed'),
      currentlyPrintingTask: firstHeldTask(this),
    }
  },

  /** The queue is paused by now. Never fails, so that it cannot hold up the quit. */
  async onAppWillQuit(this: Handler): Promise<void> {
    this.hasEnded = true
    try {
      clearInterval(this.healthCheckTimer)
      this.healthCheckTimer = undefined
      this._abnormalMonitor?.stop()
      this._heldTasks.hideAll()
      this.printerProcessingStates.clear()
      if (this._htmlPdfWindow?.isDestroyed() === false) this._htmlPdfWindow.destroy()
      this._htmlPdfWindow = null
    } catch (error) {
      logQueueFault('清理资源失败:', error)
    }
  },
}

export const firstHeldTask = ({ currentlyPrintingTasks }: Handler): PrintTask | null =>
  currentlyPrintingTasks.values().next().value ?? null

function tellClient(
  handler: Handler,
  complaint: string,
  change: (store: UnifiedQueueManager) => Promise<unknown>,
) {
  try {
    const store = handler._getTerminalClient()?.queueManager
    if (store) change(store).catch((error) => logQueueFault(complaint, error))
    return Boolean(store)
  } catch (error) {
    logQueueFault(complaint, error)
    return false
  }
}
