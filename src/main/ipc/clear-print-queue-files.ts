import fs from 'node:fs'
import { getUnifiedQueueManager } from '../../business-modules'
import { writeStateFileSync } from '../../modules/state-file'
import { findQueueFile } from '../queue-files'

const FILES = ['print-queue.json', 'print-records.json']

/**
 * Empties queue and records without a trace in the log or a notice to the cloud; names what it cleared.
 * Beside a task store nobody writes the files: it would bring the old customers back with its next write.
 */
export async function clearPrintQueueFiles(): Promise<string[]> {
  const store = getUnifiedQueueManager?.()
  if (store) await store.startEmpty()
  const cleared = store ? FILES : FILES.filter(emptyDirectly)
  return cleared.map((name) => `${name} cleared`)
}

function emptyDirectly(name: string) {
  const file = findQueueFile(name)
  if (!fs.existsSync(file)) return false
  const lists =
    name === 'print-queue.json' ? { queue: [] } : { success: [], partial: [], failed: [] }
  const content = { ...lists, lastUpdated: new Date().toISOString() }
  writeStateFileSync(file, JSON.stringify(content, null, 2))
  return true
}
