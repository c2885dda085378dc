import type { TerminalSocketClient } from '../../main/collaborators'
import type { PrintTask } from '../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import type { UnifiedQueueManager } from '../unified-queue-manager'

/** The order-server client with its view of the task store. */
export interface TaskListClient extends TerminalSocketClient {
  readonly printQueue: PrintTask[]
  readonly queueManager?: UnifiedQueueManager | null
}

/** How the handler is bound to the order-server client. The printer loops are still to come. */
export const queueLifecycle = {
  setWebSocketClient(this: AutoPrintQueueHandlerV2, client: TerminalSocketClient): void {
    this.wsClient = client
  },

  /** The client, when it offers its task list. */
  _getTerminalClient(this: AutoPrintQueueHandlerV2): TaskListClient | null {
    const client = this.wsClient as TaskListClient | undefined
    return client?.printQueue ? client : null
  },
}
