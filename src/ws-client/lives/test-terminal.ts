import type { BrowserWindow } from 'electron'
import { vi } from 'vitest'
import { getDefaultStoragePath } from '../../modules/order/offline-messages'
import { OrderAbandon } from '../../modules/order/order-abandon'
import { breathe, forgetTimers, wind } from '../../modules/print-queue/road/test-clock'
import { running } from '../../modules/print-queue/road/test-mocks'
import { TestSocket } from '../../modules/print-queue/road/test-order-server'
import type { MemoryDisk } from '../../modules/test-tools/memory-disk'
import { UnifiedQueueManager } from '../../modules/unified-queue-manager'
import type { PrintTask } from '../../shared/records/print-task'
import { shellState } from '../../shell-state'
import { TerminalSocketClient } from '../../terminal-socket-client'
import { DEVICE, type TestCloud } from './test-cloud'

/** One run of the program: its store, outbox and order link. Its printers print when they are told to. */
export async function startTerminal(cloud: TestCloud, disk: MemoryDisk) {
  disk.startProgram()
  const store = new UnifiedQueueManager()
  const outbox = new OrderAbandon()
  let isOver = false
  const never = new Promise<never>(() => {})
  Object.assign(running, {
    store,
    outbox,
    fetchFile: (...file: [string, string]) => (isOver ? never : cloud.fetchFile(...file)),
    exchange: (...call: [string, RequestInit]) => (isOver ? never : cloud.exchange(...call)),
  })
  TestSocket.server = cloud as never
  shellState.autoPrintQueueHandler = {
    getQueueStatus: () => ({ isPaused: false }),
    startAllPrinterQueues: async () => {},
    warmUpPrinterGate: async () => {},
    _isTaskBeingExecuted: () => false,
  } as unknown as typeof shellState.autoPrintQueueHandler
  const alive = { isDestroyed: () => false }
  const mainWindow = { ...alive, webContents: { ...alive, send() {} } } as unknown as BrowserWindow

  let client: TerminalSocketClient | undefined
  const openLink = () => {
    client = new TerminalSocketClient({ mainWindow })
    client.setDeviceUniqueId(DEVICE)
    client.connect()
  }
  void store.syncOfflineTasks().then(() => {
    if (!isOver) openLink()
  })

  const lastNote = () => {
    const notes = disk.files.get(getDefaultStoragePath() ?? '')?.text
    return notes ? Date.parse(JSON.parse(notes).savedAt) : 0
  }

  return {
    store,
    outbox,
    /** Nothing is on its way into the queue or out of it. */
    get isIdle() {
      if (!client || client._intakes.size) return false
      return client.offlineMessages.messages.every(({ processed }) => processed)
    },
    /** The server has told all, and the cloud has heard all. */
    get isUpToDate() {
      const isAnswered = client?.isConnected && client.offlineMessages.isAnswered
      return isAnswered && !outbox.getPendingCount()
    },
    async print(task: PrintTask) {
      const items = task.items?.map((item) => ({ ...item, status: 'completed' as const }))
      void store.archive({ ...task, items, status: 'completed' }, 'success')
      await wind(1000)
    },
    /** The operator deletes it on the board. */
    remove: (task: PrintTask) =>
      store.removeTask(task.id, { allowProcessing: true }).catch(() => {}),
    /** Its page crashes, and the new window gets a link of its own. */
    crashPage() {
      if (!client) return
      client.disconnect()
      cloud.endLink()
      openLink()
    },
    /**
     * From one moment to the next. Only what the cloud tells for the last time is written down before: no
     * terminal could do anything about its loss.
     */
    async kill() {
      while (client?.offlineMessages.isUnsaved && lastNote() <= cloud.toldLastAt) await wind(1)
      isOver = true
      disk.endProgram()
      cloud.endLink()
      await breathe()
      forgetTimers()
      // The stand-ins remember every call.
      vi.clearAllMocks()
    },
  }
}

export type TestTerminal = Awaited<ReturnType<typeof startTerminal>>
