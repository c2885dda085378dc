import fs from 'node:fs'
import path from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { safeSendToRenderer } from '../main/safe-send'
import { attachMethods } from '../shared/attach-methods'
import type { PrintTask } from '../shared/records/print-task'
import type { QueueData, RecordsData } from '../shared/records/queue-data'
import { getLocalLogger } from './local-logger'
import { getOrderAbandon } from './order/order-abandon'
import { DebouncedPush } from './task-store/debounced-push'
import { joinQueues, joinRecords } from './task-store/join-lists'
import { queueChanges } from './task-store/queue-changes'
import { recordChanges } from './task-store/record-changes'
import { recovery } from './task-store/recovery'
import { ReloadableFile } from './task-store/reloadable-file'
import { RemovedTaskIndex } from './task-store/removed-task-index'
import { readQueue, readRecords } from './task-store/stored-content'

/** How long downloaded order files and the records of finished tasks are kept. */
export const PRINT_RETENTION_MS = 24 * 60 * 60 * 1000

const CONSISTENCY_CHECK_MS = 5 * 60 * 1000
/** How long the end of the program waits for a write that is under way. */
const FLUSH_PATIENCE_MS = 3000
const FLUSH_STEP_MS = 20

/**
 * The one memory of what the shop has been paid to print: the tasks that wait or print, and the records
 * of finished ones. Memory is the authority, the files follow it. Reads give new lists of the store's own
 * objects; changes complete when they are on disk.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: attachMethods below adds the methods
export class UnifiedQueueManager {
  queue: PrintTask[] = []
  records: RecordsData = { success: [], partial: [], failed: [], lastUpdated: now() }
  terminalId = ''
  deviceId = ''
  mainWindow: BrowserWindow | null = null

  readonly queueFile: ReloadableFile<PrintTask[]>
  readonly recordsFile: ReloadableFile<RecordsData>
  readonly removedTasks: RemovedTaskIndex
  consistencyCheckTimer: NodeJS.Timeout | undefined

  private readonly queuePush = new DebouncedPush(() => {
    safeSendToRenderer(this.mainWindow, 'auto-print-queue-updated', this.getQueueData())
    return this.hasWindow
  })
  private readonly recordsPush = new DebouncedPush(() => {
    safeSendToRenderer(this.mainWindow, 'print-records-updated', this.getRecords())
    return this.hasWindow
  })

  constructor() {
    const folder = findDataFolder()
    const at = (name: string) => folder && path.join(folder, name)
    this.queueFile = new ReloadableFile(at('print-queue.json'), {
      get: () => this.queue,
      set: (queue) => {
        this.queue = queue
      },
      read: readQueue,
      join: joinQueues,
      text: () => JSON.stringify({ queue: this.queue, lastUpdated: now() }),
    })
    this.recordsFile = new ReloadableFile(at('print-records.json'), {
      get: () => this.records,
      set: (records) => {
        this.records = records
      },
      read: readRecords,
      join: joinRecords,
      text: () => JSON.stringify(this.records),
    })
    this.removedTasks = new RemovedTaskIndex(at('removed-tasks-index.json'))
    this.reloadFromFiles()
    this.consistencyCheckTimer = setInterval(
      () => void this._checkConsistency(),
      CONSISTENCY_CHECK_MS,
    ).unref()
  }

  setMainWindow(window: BrowserWindow | null): void {
    this.mainWindow = window
  }

  setIdentity(terminalId?: string, deviceId?: string): void {
    this.terminalId = terminalId ?? ''
    this.deviceId = deviceId ?? ''
    getLocalLogger().setIdentity(this.terminalId, this.deviceId)
    getOrderAbandon().setIdentity(this.terminalId, this.deviceId)
  }

  getQueueFilePath(): string | null {
    return this.queueFile.path
  }

  getRecordsFilePath(): string | null {
    return this.recordsFile.path
  }

  getQueue(): PrintTask[] {
    return [...this.queue]
  }

  getQueueData(): QueueData {
    return { queue: this.getQueue(), lastUpdated: now() }
  }

  getTask(taskId: string): PrintTask | undefined {
    return this.queue.find((task) => task.id === taskId)
  }

  getRecords(): RecordsData {
    const { success, partial, failed, lastUpdated } = this.records
    return { success: [...success], partial: [...partial], failed: [...failed], lastUpdated }
  }

  /** Takes over what other writers left in the files. Memory that is ahead of its file stays. */
  reloadFromFiles(): void {
    this.queueFile.load()
    this.recordsFile.load()
  }

  /** Completes when everything is written; never fails. */
  async flushAll(): Promise<void> {
    const files = [this.queueFile, this.recordsFile, this.removedTasks.file]
    for (const file of files) file.cancelWindow()
    for (let waited = 0; waited < FLUSH_PATIENCE_MS; waited += FLUSH_STEP_MS) {
      if (!files.some((file) => file.isWriting)) break
      await new Promise((resolve) => setTimeout(resolve, FLUSH_STEP_MS))
    }
    for (const file of files) await file.flush()
  }

  notifyQueueUpdate(): void {
    this.queuePush.request()
  }

  notifyRecordsUpdate(): void {
    this.recordsPush.request()
  }

  private get hasWindow() {
    return Boolean(this.mainWindow && !this.mainWindow.isDestroyed())
  }
}

type QueueChanges = typeof queueChanges
type RecordChanges = typeof recordChanges
type Recovery = typeof recovery
export interface UnifiedQueueManager extends QueueChanges, RecordChanges, Recovery {}
attachMethods(UnifiedQueueManager, queueChanges, recordChanges, recovery)

const now = () => new Date().toISOString()

/** Without it the store works in memory only, and every write fails. */
function findDataFolder() {
  try {
    const folder = app.getPath('userData')
    fs.mkdirSync(folder, { recursive: true })
    return folder
  } catch (error) {
    console.error('[UnifiedQueueManager] There is no data folder:', error)
    return null
  }
}

let store: UnifiedQueueManager | undefined

export function getUnifiedQueueManager(): UnifiedQueueManager {
  store ??= new UnifiedQueueManager()
  return store
}
