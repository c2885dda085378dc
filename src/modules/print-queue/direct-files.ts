import fs from 'node:fs'
import type { PrintTask } from '../../shared/records/print-task'
import type { QueueData, RecordsData } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { setAsideDamagedFile } from '../state-file'

/** Reads of the queue and records files for a handler that has to do without the task store. */
export function readQueue(file: string): QueueData {
  try {
    const data = fs.existsSync(file) && parseFile<QueueData | null>(file)
    if (data) return data
  } catch (error) {
    report('读取队列文件失败', error)
  }
  return { queue: [], lastUpdated: new Date().toISOString() }
}

/** The tasks of the file that is about to be replaced; a file that holds none in readable form is kept. */
export function readQueueToMerge(file: string): PrintTask[] {
  if (!fs.existsSync(file)) return []
  try {
    const { queue } = parseFile<QueueData>(file)
    if (!Array.isArray(queue)) throw new Error('it holds no queue')
    return queue
  } catch (error) {
    report('读取现有队列失败', error)
    setAsideDamagedFile(file)
    return []
  }
}

/** Serves from memory for 30 s, unless the file is newer. */
export function readCachedRecords(handler: AutoPrintQueueHandlerV2): RecordsData {
  if (handler.cachedRecords && !isOutdated(handler)) return handler.cachedRecords
  const file = handler.recordsFilePath
  try {
    if (fs.existsSync(file)) {
      const records = handler.migrateRecordsData(parseFile(file))
      handler._syncRecordsCacheAfterWrite(records)
      return records
    }
  } catch (error) {
    report('读取记录文件失败', error)
  }
  const lastUpdated = new Date().toISOString()
  handler.cachedRecords = { success: [], partial: [], failed: [], lastUpdated }
  handler.cachedRecordsTime = Date.now()
  handler.cachedRecordsMtime = 0
  return handler.cachedRecords
}

function isOutdated(handler: AutoPrintQueueHandlerV2) {
  if (Date.now() - handler.cachedRecordsTime > handler.cacheExpiryTime) return true
  try {
    const file = handler.recordsFilePath
    return fs.existsSync(file) && fs.statSync(file).mtimeMs > handler.cachedRecordsMtime
  } catch (error) {
    const text = '[AutoPrintQueueHandlerV2] 获取文件修改时间失败:'
    logWarn(LOG_ACTIONS.QUEUE_IO_WARN, text, error)
    return false
  }
}

/** Before the first write: a records file that could not be read must not be replaced unseen. */
export function keepUnreadRecords(file: string) {
  if (!fs.existsSync(file)) return
  try {
    const { success, failed } = parseFile<RecordsData>(file)
    if (Array.isArray(success) && Array.isArray(failed)) return
  } catch {
    // kept below
  }
  setAsideDamagedFile(file)
}

const parseFile = <Content>(file: string): Content => JSON.parse(fs.readFileSync(file, 'utf8'))

const report = (complaint: string, error: unknown) =>
  logError(LOG_ACTIONS.QUEUE_IO_ERROR, `[AutoPrintQueueHandlerV2] ${complaint}:`, error)
