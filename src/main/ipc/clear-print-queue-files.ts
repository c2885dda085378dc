import fs from 'node:fs'
import { getUnifiedQueueManager } from '../../business-modules'
import { findQueueFile } from '../queue-files'

/** Empties queue and records without a trace in the log or a notice to the cloud; names what it cleared. */
export async function clearPrintQueueFiles(): Promise<string[]> {
  const lastUpdated = new Date().toISOString()
  const queue = { queue: [], lastUpdated }
  const records = { success: [], partial: [], failed: [], lastUpdated }
  const cleared: string[] = []
  try {
    const store = getUnifiedQueueManager?.()
    if (!store) throw new Error('there is no task store')
    await store.writeQueueData(queue)
    cleared.push('print-queue.json cleared')
    await store.writeRecordsData(records)
    cleared.push('print-records.json cleared')
  } catch (error) {
    console.error('[Main][ClearPrintQueueFiles] written directly instead:', error)
    for (const [name, empty] of Object.entries({
      'print-queue.json': queue,
      'print-records.json': records,
    })) {
      const file = findQueueFile(name)
      if (!fs.existsSync(file)) continue
      fs.writeFileSync(file, JSON.stringify(empty, null, 2))
      cleared.push(`${name} cleared`)
    }
  }
  return cleared
}
