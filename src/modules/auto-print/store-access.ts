import fs from 'node:fs'
import { findQueueFile } from '../../main/queue-files'
import type { QueueData, RecordsData } from '../../shared/records/queue-data'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import { writeStateFileSync } from '../state-file'
import { getUnifiedQueueManager } from '../unified-queue-manager'

/**
 * The cleaner's way to the queue and the records. Who changes them hands the whole back without a wait
 * after reading: a change that others make in between would be lost. Without a task store the files serve.
 */
export function readQueueData(): Partial<QueueData> | null {
  const store = taskStore(reportMissing)
  return store ? store.getQueueData() : readFile('print-queue.json', '读取队列文件失败')
}

export function readRecordsData(): Partial<RecordsData> | null {
  const store = taskStore(reportMissing)
  return store ? store.getRecords() : readFile('print-records.json', '读取记录文件失败')
}

export async function writeQueueData(data: QueueData): Promise<void> {
  const store = taskStore()
  if (store) await store.writeQueueData(data)
  else writeFile('print-queue.json', data)
}

export async function writeRecordsData(data: Partial<RecordsData>): Promise<void> {
  const store = taskStore()
  if (store) await store.writeRecordsData(data)
  else writeFile('print-records.json', data)
}

function taskStore(onFailure?: (error: unknown) => void) {
  try {
    return getUnifiedQueueManager()
  } catch (error) {
    onFailure?.(error)
    return null
  }
}

function reportMissing(error: unknown) {
  const text = '[DirectoryListener] 获取统一队列管理器失败，降级读文件:'
  logWarn(LOG_ACTIONS.DIR_CLEANUP_WARN, text, error)
}

function readFile<Content>(name: string, complaint: string): Partial<Content> | null {
  try {
    const file = findQueueFile(name)
    const text = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
    return text.trim() ? JSON.parse(text) : null
  } catch (error) {
    logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, `[DirectoryListener] ${complaint}:`, error)
    return null
  }
}

const writeFile = (name: string, data: unknown) =>
  writeStateFileSync(findQueueFile(name), JSON.stringify(data, null, 2))
