import path from 'node:path'
import { app } from 'electron'
import type { QueueData, RecordsData } from '../shared/records/queue-data'
import { readJsonFile } from '../shared/state-file'

/** For code without a task store at hand. What the files hold can lag a moment behind the store. */
export function findQueueFile(name: string): string {
  return path.join(app.getPath('userData'), name)
}

export async function getQueueDataFromFile(file: string): Promise<QueueData & { error?: string }> {
  return readWithDefaults(file, { queue: [] })
}

export async function getPrintRecordsFromFile(
  file: string,
): Promise<RecordsData & { error?: string }> {
  return readWithDefaults(file, { success: [], partial: [], failed: [] })
}

/** Lists that the file lacks are empty; whatever else it holds comes along. */
function readWithDefaults<Lists extends object>(file: string, empty: Lists) {
  const nothing = { ...empty, lastUpdated: new Date().toISOString() }
  const reading = readJsonFile(file)
  if (reading.state === 'read') {
    const content: Lists & { lastUpdated: string } = { ...(reading.value as typeof nothing) }
    for (const [name, list] of Object.entries(empty) as [keyof Lists, never][]) {
      content[name] ??= list
    }
    return content
  }
  if (reading.state === 'missing' || (reading.state === 'damaged' && reading.isBlank))
    return nothing
  const error = reading.state === 'damaged' ? reading.damage : reading.error.message
  console.error(`[Main] ${path.basename(file)} was not read:`, error)
  return { ...nothing, error }
}
