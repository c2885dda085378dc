import { app, type BrowserWindow } from 'electron'
import { vi } from 'vitest'
import type { PrintTask } from '../../shared/records/print-task'
import type { ArchiveEntry } from '../../shared/records/queue-data'
import { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { MemoryDisk } from '../test-tools/memory-disk'
import { silence } from '../test-tools/silence'
import type { UnifiedQueueManager } from '../unified-queue-manager'

export const START = Date.parse('2026-03-01T08:00:00.000Z')
export const LASER = 'Front Desk Laser'

/**
 * A print queue handler with an empty store on a disk in memory, at eight in the morning. What it tells
 * the page stands in `told`.
 */
export function openQueue() {
  vi.useFakeTimers({ now: START })
  const logger = silence()
  const disk = new MemoryDisk(app.getPath('userData'))
  const told: [channel: string, payload: unknown][] = []
  const alive = { isDestroyed: () => false }
  const send = (channel: string, payload: unknown) => told.push([channel, structuredClone(payload)])
  const window = { ...alive, webContents: { ...alive, send } } as unknown as BrowserWindow
  const handler = new AutoPrintQueueHandlerV2()
  handler.mainWindow = window
  const store = handler.queueManager as UnifiedQueueManager
  store.setMainWindow(window)
  store.syncQueueData([])
  store.syncRecordsData({})
  return { handler, store, disk, logger, told }
}

export function closeQueue() {
  vi.clearAllTimers()
  vi.useRealTimers()
  vi.restoreAllMocks()
}

let orders = 0

/** A waiting task; later ones are younger. */
export const order = (id: string, more: Partial<PrintTask> = {}): PrintTask => ({
  id,
  target_printer: LASER,
  status: 'received',
  createdAt: new Date(START - 1e6 + orders++).toISOString(),
  ...more,
})

export const record = (id: string, more: Partial<PrintTask> = {}): ArchiveEntry => ({
  id,
  targetPrinter: LASER,
  archivedAt: new Date(START).toISOString(),
  items: [{ order_item_id: 1, status: 'failed', error_type: 'printer_related' }],
  ...more,
})

/** Winds the clock on until the answer is there. */
export async function answerOf<Answer>(asked: Promise<Answer>): Promise<Answer> {
  await vi.advanceTimersByTimeAsync(3000)
  return asked
}
