import { readJsonFile } from '../../modules/state-file'
import type { PrintTask } from '../../shared/records/print-task'
import type { ProcessingTaskCheck } from '../../shared/records/queue-data'
import { findQueueFile } from '../queue-files'
import { STALE_PROCESSING_MS } from '../shell-constants'

/** Older files carry these names and states too. */
type StoredTask = Omit<PrintTask, 'status'> & {
  status?: string
  started_at?: string | number
  received_at?: string | number
  updated_at?: string | number
  created_at?: string | number
}

/** Tells from the queue file what is being printed right now. Never fails: no answer is "nothing". */
export async function checkProcessingPrintTasks(): Promise<ProcessingTaskCheck> {
  try {
    const queue = readQueue()
    const now = Date.now()
    const processing = queue.filter((task) => isPrinting(task, now))
    const queuing = queue.filter((task) => ['queuing', 'QUEUING'].includes(task?.status ?? ''))
    return {
      hasProcessingTasks: processing.length + queuing.length > 0,
      processingTasks: processing.map((task) => ({ id: task.id, orderNo: orderNumber(task) })),
      processingCount: processing.length,
      queuingCount: queuing.length,
      orderNos: [...processing, ...queuing].flatMap((task) => orderNumber(task) || []),
    }
  } catch (error) {
    console.error('[Main] print queue not checked:', (error as Error).message)
    return {
      hasProcessingTasks: false,
      processingTasks: [],
      processingCount: 0,
      queuingCount: 0,
      orderNos: [],
    }
  }
}

function readQueue(): StoredTask[] {
  const reading = readJsonFile(findQueueFile('print-queue.json'))
  if (reading.state === 'read') return (reading.value as { queue?: StoredTask[] }).queue ?? []
  if (reading.state === 'locked') throw reading.error
  return []
}

function isPrinting(task: StoredTask, now: number) {
  if (task?.status !== 'processing') return false
  const started =
    task.startedAt || task.started_at || task.received_at || task.updated_at || task.created_at
  // An unreadable time gives NaN, which is never less.
  return started !== undefined && now - new Date(started).getTime() < STALE_PROCESSING_MS
}

const orderNumber = (task: StoredTask) => task.order_no || task.orderNo
