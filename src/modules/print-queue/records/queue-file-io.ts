import fs from 'node:fs'
import type { PrintTask } from '../../../shared/records/print-task'
import { type QueueData, RECORD_TYPES, type RecordsData } from '../../../shared/records/queue-data'
import { writeStateFileSync } from '../../../shared/state-file'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { keepUnreadRecords, readCachedRecords, readQueue, readQueueToMerge } from './direct-files'
import { migrateRecords } from './records-migration'

/** A write of a whole file that its requester waits for. */
export interface WriteRequest<Data> {
  data: Data
  resolve: (result: WriteResult) => void
  reject: (error: unknown) => void
}

interface WriteResult {
  success: boolean
}

/**
 * Reads and writes of the queue and the records as a whole. They go to the task store; without one the
 * handler serves itself from the files.
 */
export const queueFileIo = {
  /** A caller that writes the filtered view back removes the filtered tasks for good. */
  readQueueFile(this: AutoPrintQueueHandlerV2, filterArchived = true): QueueData {
    const data = this.queueManager?.getQueueData() ?? readQueue(this.queueFilePath)
    if (!filterArchived || !Array.isArray(data.queue)) return data
    const archived = this.getArchivedTaskIds()
    if (archived.size) {
      data.queue = data.queue.filter(
        (task) => task.status !== 'completed' && !archived.has(task.id),
      )
    }
    return data
  },

  /** Only task ids tell: an order that is split over several printers gives several tasks. */
  getArchivedTaskIds(this: AutoPrintQueueHandlerV2): Set<string> {
    try {
      const records = this.readRecordsFile()
      const entries = RECORD_TYPES.flatMap((type) => records[type] ?? [])
      return new Set(entries.map((entry) => entry?.id).filter(Boolean))
    } catch (error) {
      report('获取已归档任务ID失败', error)
      return new Set()
    }
  },

  /** Memory holds the new queue when this returns; the promise is about the file. */
  async writeQueueFile(this: AutoPrintQueueHandlerV2, data: QueueData): Promise<WriteResult> {
    if (this.queueManager) return this.queueManager.writeQueueData(data)
    return new Promise((resolve, reject) => {
      this.writeQueue.push({ data, resolve, reject })
      this._processWriteQueue()
    })
  },

  _processWriteQueue(this: AutoPrintQueueHandlerV2): void {
    if (this.isWriting) return
    this.isWriting = true
    serve(this.writeQueue, '写入队列文件失败', ({ queue }) => {
      const content = { queue: mergeWithFile(this, queue), lastUpdated: new Date().toISOString() }
      writeStateFileSync(this.queueFilePath, JSON.stringify(content))
    })
    this.isWriting = false
  },

  /** For a caller that has written the file already. Nobody calls it yet. */
  syncAllToMemoryQueue(this: AutoPrintQueueHandlerV2, queue: PrintTask[]): void {
    try {
      this._getTerminalClient()?.queueManager?.syncQueueData(queue)
    } catch (error) {
      report('全量同步内存队列失败', error)
    }
  },

  readRecordsFile(this: AutoPrintQueueHandlerV2): RecordsData {
    const records = this.queueManager?.getRecords() ?? readCachedRecords(this)
    records.partial ??= []
    return records
  },

  /** Sorts the records by the outcome of their items, as earlier versions did not. */
  migrateRecordsData(this: AutoPrintQueueHandlerV2, records: RecordsData): RecordsData {
    if (migrateRecords(records, this.calculateTaskStats)) {
      records.lastUpdated = new Date().toISOString()
      writeStateFileSync(this.recordsFilePath, JSON.stringify(records))
      this._syncRecordsCacheAfterWrite(records)
    }
    return records
  },

  async writeRecordsFile(this: AutoPrintQueueHandlerV2, data: RecordsData): Promise<WriteResult> {
    if (this.queueManager) {
      const result = await this.queueManager.writeRecordsData(data)
      this._syncRecordsCacheAfterWrite(data)
      return result
    }
    return new Promise((resolve, reject) => {
      this.recordsWriteQueue.push({ data, resolve, reject })
      this._processRecordsWriteQueue()
    })
  },

  /** Without this every read after a write would parse the whole file again. */
  _syncRecordsCacheAfterWrite(this: AutoPrintQueueHandlerV2, records: RecordsData): void {
    this.cachedRecords = records
    this.cachedRecordsTime = Date.now()
    try {
      this.cachedRecordsMtime = fs.statSync(this.recordsFilePath).mtimeMs
    } catch {
      this.cachedRecordsMtime = 0
    }
  },

  _processRecordsWriteQueue(this: AutoPrintQueueHandlerV2): void {
    if (this.isWritingRecords) return
    this.isWritingRecords = true
    serve(this.recordsWriteQueue, '写入记录文件失败', (records) => {
      if (!this.cachedRecordsMtime) keepUnreadRecords(this.recordsFilePath)
      writeStateFileSync(this.recordsFilePath, JSON.stringify(records))
      this._syncRecordsCacheAfterWrite(records)
    })
    this.isWritingRecords = false
  },
}

function serve<Data>(
  requests: WriteRequest<Data>[],
  complaint: string,
  write: (data: Data) => void,
) {
  for (let request = requests.shift(); request; request = requests.shift()) {
    try {
      write(request.data)
      request.resolve({ success: true })
    } catch (error) {
      report(complaint, error)
      request.reject(error)
    }
  }
}

/** Tasks that came into the file since the caller read it must not vanish from it. */
function mergeWithFile(handler: AutoPrintQueueHandlerV2, queue: PrintTask[] = []) {
  const ids = new Set(queue.map((task) => task.id))
  const missing = readQueueToMerge(handler.queueFilePath).filter((task) => !ids.has(task.id))
  const archived = handler.getArchivedTaskIds()
  const printing = new Set([...handler.currentlyPrintingTasks.values()].map((task) => task.id))
  const hasEnded = ({ id, status = 'received' }: PrintTask) => {
    if (status === 'processing') return printing.has(id) || archived.has(id)
    return (status === 'completed' || status === 'failed') && archived.has(id)
  }
  return [...queue, ...missing.filter((task) => !hasEnded(task))]
}

const report = (complaint: string, error: unknown) =>
  logError(LOG_ACTIONS.QUEUE_IO_ERROR, `[AutoPrintQueueHandlerV2] ${complaint}:`, error)
