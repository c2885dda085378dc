import { notBuilt } from '../../shared/not-built'
import type { PrintTask } from '../../shared/records/print-task'
import type { PauseReply, QueueReply, QueueStatus } from '../../shared/records/queue-replies'
import type { TerminalSocketClient } from '../../terminal-socket-client'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { TakenTask } from './types'

/** The loops, one a printer, and how they are started, paused and ended. */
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

  /** Starts the loops that do not run yet. Never fails; nobody waits for the loops. */
  startAllPrinterQueues(this: Handler): Promise<void> {
    return notBuilt('startAllPrinterQueues')
  },
  /** Null: nothing to print there. */
  acquireNextTask(this: Handler, ...args: [printerName: string]): Promise<TakenTask | null> {
    return notBuilt('acquireNextTask', args)
  },

  /** Both give false when there is no client with a store. */
  syncMemoryQueue(this: Handler, ...args: [taskId: string]): boolean {
    return notBuilt('syncMemoryQueue', args)
  },
  syncTaskToMemoryQueue(
    this: Handler,
    ...args: [taskId: string, updates: Partial<PrintTask>]
  ): boolean {
    return notBuilt('syncTaskToMemoryQueue', args)
  },

  start(this: Handler): QueueReply {
    return notBuilt('start')
  },
  pause(this: Handler): QueueReply {
    return notBuilt('pause')
  },
  pauseQueue(this: Handler): PauseReply {
    return notBuilt('pauseQueue')
  },
  resumeQueue(this: Handler): QueueReply {
    return notBuilt('resumeQueue')
  },
  getQueueStatus(this: Handler): QueueStatus {
    return notBuilt('getQueueStatus')
  },
  onAppWillQuit(this: Handler): Promise<void> {
    return notBuilt('onAppWillQuit')
  },
}
