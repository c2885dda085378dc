import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import type { QueueData, RecordsData } from '../shared/records/queue-data'

/** For code without a task store at hand. What the files hold can lag a moment behind the store. */
export function findQueueFile(name: string): string {
  return path.join(app.getPath('userData'), name)
}

export async function getQueueDataFromFile(file: string): Promise<QueueData & { error?: string }> {
  return readWithDefaults(file, () => ({ queue: [], lastUpdated: new Date().toISOString() }))
}

export async function getPrintRecordsFromFile(
  file: string,
): Promise<RecordsData & { error?: string }> {
  return readWithDefaults(file, () => ({
    success: [],
    partial: [],
    failed: [],
    lastUpdated: new Date().toISOString(),
  }))
}

/** Lists that the file lacks are empty; whatever else it holds comes along. */
function readWithDefaults<Content extends { lastUpdated: string }>(
  file: string,
  empty: () => Content,
): Content & { error?: string } {
  try {
    const text = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
    if (!text.trim()) return empty()
    const content = { ...JSON.parse(text) }
    const { lastUpdated: _, ...lists } = empty()
    for (const [name, list] of Object.entries(lists)) content[name] ??= list
    return content
  } catch (error) {
    console.error(`[Main] ${path.basename(file)} was not read:`, error)
    return { ...empty(), error: (error as Error).message }
  }
}
