import fs from 'node:fs'
import type { PrintTask } from '../../../shared/records/print-task'
import type { QueueData, RecordsData } from '../../../shared/records/queue-data'
import { readJsonFile, setAsideDamagedFile } from '../../../shared/state-file'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError, logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'

/** Reads of the queue and records files for a handler that has to do without the task store. */
export function readQueue(file: string): QueueData {
  const empty: QueueData = { queue: [], lastUpdated: new Date().toISOString() }
  try {
    return readContent<QueueData>(file) || empty
  } catch (error) {
    report('读取队列文件失败', error)
    return empty
  }
}

/** The tasks of the file that is about to be replaced; a file that holds none in readable form is kept. */
export function readQueueToMerge(file: string): PrintTask[] {
  try {
    const content = readContent<QueueData>(file)
    if (content === undefined) return []
    if (!Array.isArray(content?.queue)) throw new Error('it holds no queue')
    return content.queue
  } catch (error) {
    report('读取现有队列失败', error)
    setAsideDamagedFile(file)
    return []
  }
}

/** Serves from memory for 30 s, unless the file is newer. */
export function readCachedRecords(handler: AutoPrintQueueHandlerV2): RecordsData {
  if (handler.cachedRecords && !isOutdated(handler)) return handler.cachedRecords
  try {
    const content = readContent<RecordsData>(handler.recordsFilePath)
    if (content !== undefined) {
      const records = handler.migrateRecordsData(content)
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
  try {
    const content = readContent<RecordsData>(file)
    if (content === undefined) return
    if (Array.isArray(content?.success) && Array.isArray(content?.failed)) return
  } catch {
    // kept below
  }
  setAsideDamagedFile(file)
}

/** Undefined when there is no file. */
function readContent<Content>(file: string): Content | undefined {
  const reading = readJsonFile(file)
  if (reading.state === 'read') return reading.value as Content
  if (reading.state === 'missing') return undefined
  throw reading.state === 'damaged' ? new Error(reading.damage) : reading.error
}

const report = (complaint: string, error: unknown) =>
  logError(LOG_ACTIONS.QUEUE_IO_ERROR, `[AutoPrintQueueHandlerV2] ${complaint}:`, error)
