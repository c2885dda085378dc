import fs from 'node:fs'
import { getUnifiedQueueManager } from '../../business-modules'
import { writeStateFileSync } from '../../shared/state-file'
import { shellState } from '../../shell-state'
import { findQueueFile } from '../queue-files'

const FILES = ['print-queue.json', 'print-records.json']
/** Orders that could not be taken in yet: they would print in the next shop. */
const MISSED = 'offline-messages.json'

const EMPTY: Record<string, object> = {
  'print-queue.json': { queue: [] },
  'print-records.json': { success: [], partial: [], failed: [] },
  [MISSED]: { messages: [], lastMessageId: null },
}

/**
 * Empties queue and records without a trace in the log or a notice to the cloud; names what it cleared.
 * Beside a task store nobody writes the files: it would bring the old customers back with its next write.
 * The same holds for the order link and its file.
 */
export async function clearPrintQueueFiles(): Promise<string[]> {
  const link = shellState.terminalSocketClient
  if (link) link.forgetOrders?.()
  else emptyDirectly(MISSED)
  const store = getUnifiedQueueManager?.()
  if (store) await store.startEmpty()
  const cleared = store ? FILES : FILES.filter(emptyDirectly)
  return cleared.map((name) => `${name} cleared`)
}

function emptyDirectly(name: string) {
  const file = findQueueFile(name)
  if (!fs.existsSync(file)) return false
  const content = { ...EMPTY[name], lastUpdated: new Date().toISOString() }
  writeStateFileSync(file, JSON.stringify(content, null, 2))
  return true
}
