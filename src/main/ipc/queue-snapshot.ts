/*
 * Gathers the print board's lists and totals from one of three sources: the queue store, else the
 * queue handler, else the two JSON files on disk. A converter per source brings the data into the
 * same `QueueBoard` shape, though each counts in its own way. If the chosen source fails, the
 * answer carries the error and an empty board, so the page has lists to draw either way.
 */
import type { UnifiedQueueManager } from '../../modules/unified-queue-manager'
import type { QueueAndRecordsSnapshot, QueueBoard } from '../../shared/records/queue-data'
import type { PrintQueueHandler } from '../collaborators'
import type { ShellContext } from '../context'
import { findQueueFile, getPrintRecordsFromFile, getQueueDataFromFile } from '../queue-files'

/**
 * A function rather than a constant, so that each caller gets arrays of its own and can't alter
 * another's board.
 */
const emptyBoard = (): QueueBoard => ({
  received: [],
  completed: [],
  partialCompleted: [],
  failed: [],
  total: { received: 0, completed: 0, partialCompleted: 0, failed: 0, total: 0 },
  isPaused: true,
})

/** What the print board shows, from the best source that exists at this moment. */
export async function takeSnapshot(ctx: ShellContext): Promise<QueueAndRecordsSnapshot> {
  try {
    const store = ctx.getUnifiedQueueManager()
    const handler = ctx.getAutoPrintQueueHandler()
    // `fromHandler` gives null when it can't serve, which lets the files take over. The await has
    // to stay inside the try, or a rejected file read would escape the catch.
    const data = store ? fromStore(store, handler) : (fromHandler(handler) ?? (await fromFiles()))
    return { success: true, data }
  } catch (error) {
    console.error('[Main] no snapshot of the queue:', error)
    return { success: false, error: (error as Error).message, data: emptyBoard() }
  }
}

/** Tasks in print are listed among the waiting ones, but counted in the grand total only. */
function fromStore(store: UnifiedQueueManager, handler: PrintQueueHandler | null): QueueBoard {
  const { received, completed, partialCompleted, failed } = store.getFullStatus()
  // Lists and counts come from two calls and needn't agree: three listed tasks can stand beside a
  // received count of 2 when one of them is in print.
  const { queue, records, total } = store.getStats()
  return {
    received,
    completed,
    partialCompleted,
    failed,
    total: {
      received: queue.received,
      completed: records.success,
      partialCompleted: records.partial,
      failed: records.failed,
      total,
    },
    isPaused: handler?.isPaused ?? true,
  }
}

function fromHandler(handler: PrintQueueHandler | null): QueueBoard | null {
  if (!handler?.getQueueStatusV2) return null
  // The defaults replace undefined only. A handler that gives just a received list therefore shows
  // its tasks beside totals of zero.
  const {
    received = [],
    completed = [],
    partialCompleted = [],
    failed = [],
    total = emptyBoard().total,
  } = handler.getQueueStatusV2()
  const isPaused = handler.isPaused ?? true
  return { received, completed, partialCompleted, failed, total, isPaused }
}

async function fromFiles(): Promise<QueueBoard> {
  const { queue } = await getQueueDataFromFile(findQueueFile('print-queue.json'))
  const records = await getPrintRecordsFromFile(findQueueFile('print-records.json'))
  // A task without a status is left out here, as is a completed one.
  const received = queue.filter(({ status }) => status === 'received' || status === 'processing')
  const counts = {
    received: received.length,
    completed: records.success.length,
    partialCompleted: records.partial.length,
    failed: records.failed.length,
  }
  // Summed before `total` joins the counts, so it can't count itself: 2 received, 2 completed, 0
  // partial and 1 failed give 5.
  const total = Object.values(counts).reduce((sum, count) => sum + count)
  return {
    received,
    completed: records.success,
    partialCompleted: records.partial,
    failed: records.failed,
    total: { ...counts, total },
    isPaused: true,
  }
}
