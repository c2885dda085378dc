import fs from 'node:fs'
import type { BrowserWindow } from 'electron'
import { vi } from 'vitest'
import { getDefaultStoragePath } from '../../modules/order/offline-messages'
import { OrderAbandon } from '../../modules/order/order-abandon'
import { completeItem, failItem } from '../../modules/print-queue/item-states'
import { findDueReports } from '../../modules/print-queue/reports/due-reports'
import { breathe, forgetTimers, wind } from '../../modules/print-queue/road/test-clock'
import { running } from '../../modules/print-queue/road/test-mocks'
import { TestSocket } from '../../modules/print-queue/road/test-order-server'
import { AutoPrintQueueHandlerV2 } from '../../modules/print-queue-handler'
import type { MemoryDisk } from '../../modules/test-tools/memory-disk'
import { UnifiedQueueManager } from '../../modules/unified-queue-manager'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { delay } from '../../shared/time-limit'
import { shellState } from '../../shell-state'
import { TerminalSocketClient } from '../../terminal-socket-client'
import { DEVICE, isLoginPage, type TestCloud } from './test-cloud'

const isUnreadable = ({ print_url = '' }: OrderItem) =>
  isLoginPage(fs.readFileSync(print_url, 'utf8'))

/**
 * One run of the program: its store, outbox and order link. Its printers print when they are told to, and take up to
 * `longestPrint` for it, in milliseconds.
 */
export async function startTerminal(cloud: TestCloud, disk: MemoryDisk, longestPrint: number) {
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
  const alive = { isDestroyed: () => false }
  const mainWindow = { ...alive, webContents: { ...alive, send() {} } } as unknown as BrowserWindow

  let client: TerminalSocketClient | undefined
  let handler: AutoPrintQueueHandlerV2 | undefined
  const openLink = () => {
    client = new TerminalSocketClient({ mainWindow })
    client.setDeviceUniqueId(DEVICE)
    client.connect()
    handler ??= Object.assign(new AutoPrintQueueHandlerV2(), {
      isPaused: false,
      startAllPrinterQueues: async () => {},
      warmUpPrinterGate: async () => {},
    })
    handler.setWebSocketClient(client)
    shellState.autoPrintQueueHandler = handler as unknown as typeof shellState.autoPrintQueueHandler
  }
  /** Its paper comes out, whatever is said of the order meanwhile. */
  const seeThrough = async (queued: PrintTask, begin = async () => true) => {
    if (!handler) return
    const task = structuredClone(queued)
    handler._heldTasks.hold(String(task.target_printer), task)
    if (await begin()) {
      const isBroken = task.items?.some(isUnreadable)
      if (longestPrint && !isBroken) await delay(cloud.random() ** 3 * longestPrint)
      const isJammed = longestPrint > 0 && cloud.random() < 0.3
      for (const item of task.items ?? []) {
        if (isBroken) failItem(item, 'nobody can read it', 'order_related')
        else if (isJammed) failItem(item, 'a jam', 'printer_related')
        else completeItem(item)
        // The cloud hears of it only where the print takes its time.
        item.reportDue = longestPrint > 0
      }
      void handler._archiveTaskWithStats(task)
    }
    handler._heldTasks.release(task.id)
  }
  /** Windows has gone on with what was printing at the end of the last run. It takes a while to find that out. */
  const goOn = async () => {
    await delay(cloud.random() * 3000)
    for (const task of store.queue) if (task.wasProcessing) void seeThrough(task)
  }
  void store.syncOfflineTasks().then(() => {
    if (isOver) return
    openLink()
    if (longestPrint) void goOn()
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
    /** orders of which the cloud has yet to hear how they ended */
    get untold() {
      return [...findDueReports(store, () => true).values()].map(({ task }) => task.order_id)
    },
    /** The server has told all, and the cloud has heard all. */
    get isUpToDate() {
      const isAnswered = client?.isConnected && client.offlineMessages.isAnswered
      return isAnswered && !outbox.getPendingCount()
    },
    /** `onBegun`: its printer has got it, and no stop of the program can undo that. */
    print(task: PrintTask, onBegun: () => void) {
      void seeThrough(task, async () => {
        if (longestPrint) await store.updateTask(task.id, { status: 'processing' })
        if (!store.getTask(task.id)) return false
        onBegun()
        return true
      })
    },
    /** What has failed waits again. */
    async retryFailed(onReturned: (task: PrintTask) => void) {
      store.requeue = (...record) => {
        const requeued = UnifiedQueueManager.prototype.requeue.apply(store, record)
        const task = store.getTask(record[0])
        if (task) onReturned(task)
        return requeued
      }
      await handler?._scanAndRetryFailed()
    },
    /** Its paper is coming out. */
    isPrinting: ({ status, wasProcessing }: PrintTask) => status === 'processing' || wasProcessing,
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
