import { t } from '../../../shared/messages'
import type { PrintTask, PrintTaskStatus } from '../../../shared/records/print-task'
import {
  type ArchiveEntry,
  type QueueBoard,
  RECORD_TYPES,
  type RecordsData,
  type RecordType,
} from '../../../shared/records/queue-data'
import type { QueueReply } from '../../../shared/records/queue-replies'
import { getLocalLogger, LOG_ACTIONS } from '../../base/local-logger'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { remainderOf } from '../../task-store/record-limits'
import { replaceAll } from '../../task-store/task-lists'
import { isShown } from '../../task-store/task-states'
import { logQueueFault } from '../queue-fault'
import { firstHeldTask } from '../queue-lifecycle'
import { compareQueueTasks } from '../queue-ops'
import { madeInMemory } from './operator-answer'

type BoardStatus = QueueBoard & { currentlyPrintingTask: PrintTask | null }
type AllRecords = Omit<RecordsData, 'lastUpdated'> & { lastUpdated: string | null }

/** The state of the queued tasks that go with a tab of the print board. */
const QUEUED_STATES: Record<RecordType | 'received', PrintTaskStatus> = {
  success: 'completed',
  partial: 'partial_completed',
  failed: 'failed',
  received: 'received',
}

/** What the print board shows, and the clearing of its tabs. */
export const queueQuery = {
  getQueueStatusV2(this: Handler): BoardStatus {
    const { isPaused } = this
    try {
      const { queue } = this.readQueueFile()
      const inState = (state: PrintTaskStatus) => queue.filter(({ status }) => status === state)
      const received = [...inState('received'), ...inState('processing')].sort((a, b) =>
        compareQueueTasks(a, b, { preferProcessing: false }),
      )
      const { success, partial, failed } = this.readRecordsFile()
      const currentlyPrintingTask = firstHeldTask(this)
      return { ...countBoard(received, success, partial, failed), isPaused, currentlyPrintingTask }
    } catch (error) {
      logQueueFault('获取队列状态V2失败:', error)
      return { ...countBoard([], [], [], []), isPaused, currentlyPrintingTask: null }
    }
  },

  /** One list by its name; by any other word all of them. Nobody calls it yet. */
  getPrintRecords(this: Handler, type = 'all'): ArchiveEntry[] | AllRecords {
    const list = RECORD_TYPES.find((name) => name === type)
    try {
      const records = this.readRecordsFile()
      return list ? records[list] : records
    } catch (error) {
      logQueueFault('获取记录失败:', error)
      return list ? [] : { success: [], partial: [], failed: [], lastUpdated: null }
    }
  },

  /** Also takes out of the queue what was left there in such a state. The cloud is not told. */
  async clearRecords(this: Handler, type = 'all'): Promise<QueueReply> {
    try {
      const store = this.queueManager
      if (!store) throw new Error('there is no task store')
      const lists = RECORD_TYPES.filter((list) => type === list || type === 'all')
      const cleared: Record<RecordType, ArchiveEntry[]> = { success: [], partial: [], failed: [] }
      let isCleared = false
      const recordsCleared = store.changeRecords((records) => {
        isCleared = true
        for (const list of lists) {
          cleared[list] = records[list].filter(isShown)
          records[list] = records[list].flatMap(remainderOf)
        }
      })
      const leftOversDropped = dropLeftOvers(this, type === 'received' ? [type] : lists)
      await madeInMemory(Promise.all([recordsCleared, leftOversDropped]), () => isCleared)
      logCleared(type, cleared)
      return { success: true, message: t('main.queue.clearedRecords', { type }) }
    } catch (error) {
      logQueueFault('清空记录失败:', error)
      return { success: false, error: (error as Error).message }
    }
  },
}

function countBoard(
  received: PrintTask[],
  completed: ArchiveEntry[],
  partialCompleted: ArchiveEntry[],
  failed: ArchiveEntry[],
) {
  const lists = { received, completed, partialCompleted, failed }
  const counts = {
    received: received.length,
    completed: completed.length,
    partialCompleted: partialCompleted.length,
    failed: failed.length,
  }
  const total = Object.values(counts).reduce((sum, count) => sum + count)
  return { ...lists, total: { ...counts, total } }
}

/** Never a task that prints, whatever its state says. */
async function dropLeftOvers(handler: Handler, tabs: (RecordType | 'received')[]) {
  const states = tabs.map((tab) => QUEUED_STATES[tab])
  const isDropped = ({ id, status }: PrintTask) =>
    status !== undefined && states.includes(status) && !handler._isTaskBeingExecuted(id)
  if (!handler.readQueueFile(false).queue.some(isDropped)) return
  await handler.queueManager?.changeQueue((queue) =>
    replaceAll(
      queue,
      queue.filter((task) => !isDropped(task)),
    ),
  )
}

function logCleared(
  type: string,
  { success, partial, failed }: Record<RecordType, ArchiveEntry[]>,
) {
  const orders = [success, partial, failed].flat().flatMap(({ order_id }) => order_id || [])
  if (!orders.length) return
  getLocalLogger().info(LOG_ACTIONS.RECORDS_CLEARED, {
    type,
    success_count: success.length,
    partial_count: partial.length,
    failed_count: failed.length,
    detail: `用户清空历史记录，订单号：${orders.join('、')}`,
  })
}
