import { t } from '../../../shared/messages'
import type { PrintTask } from '../../../shared/records/print-task'
import type { RecordType } from '../../../shared/records/queue-data'
import type { QueueReply } from '../../../shared/records/queue-replies'
import { getLocalLogger, LOG_ACTIONS } from '../../base/local-logger'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { giveUpWaiting } from './give-up'
import { answerOperator, madeInMemory, refuse } from './operator-answer'

export type DeletedTaskType =
  'received' | 'success' | 'completed' | 'partial' | 'partial_completed' | 'failed'

/** The board shows orders that were printed partly among the printed ones, and may call them either. */
const PRINTED: RecordType[] = ['success', 'partial']
const LISTS: Partial<Record<string, RecordType[]>> = {
  success: PRINTED,
  completed: PRINTED,
  partial: PRINTED.toReversed(),
  partial_completed: PRINTED.toReversed(),
  failed: ['failed'],
}

const EPOCH = new Date(0).toISOString()

/** The operator moves a waiting task to the front, or deletes a task or a record. */
export const queueEdit = {
  /** Of several moved tasks the last one prints first. */
  moveTaskToTop(this: Handler, taskId: string): Promise<QueueReply> {
    return answerOperator('置顶任务失败:', async () => {
      const store = this.queueManager
      const task = this.readQueueFile().queue.find(({ id }) => id === taskId)
      if (!store || !task) return refuse('main.queue.notInQueue')
      if (task.status !== undefined && task.status !== 'received') {
        return refuse('main.queue.onlyPendingTop')
      }
      let isMoved = false
      const moved = store.changeQueue((queue) => {
        isMoved = true
        queue.splice(queue.indexOf(task), 1)
        queue.unshift({
          ...task,
          createdAt: EPOCH,
          timestamp: EPOCH,
          manual_priority: true,
          last_priority_time: new Date().toISOString(),
        })
      })
      await madeInMemory(moved, () => isMoved)
      const message = t('main.queue.topped')
      this._safeSend('task-moved-to-top', { taskId, message })
      return { success: true, message }
    })
  },

  /** For a waiting task the cloud learns that its order was given up here. */
  deleteQueueTask(
    this: Handler,
    taskId: string,
    taskType: DeletedTaskType | string,
  ): Promise<QueueReply> {
    return answerOperator('删除队列任务失败:', () =>
      taskType === 'received'
        ? deleteWaiting(this, taskId)
        : deleteRecord(this, taskId, taskType, LISTS[taskType] ?? []),
    )
  },
}

async function deleteWaiting(handler: Handler, taskId: string): Promise<QueueReply> {
  const store = handler.queueManager
  const task = store?.getTask(taskId)
  if (handler._isTaskBeingExecuted(taskId)) return refuse('main.queue.taskPrinting')
  if (!store || !task) return refuse('main.queue.pendingNotFound')
  const isGone = () => !store.getTask(taskId)
  const removed = await madeInMemory(giveUpWaiting(handler, taskId), isGone)
  if (removed?.success === false) return refuse('main.queue.pendingNotFound')
  const sn = firstOf(task, 'order_no', 'order_sn', 'orderSn', 'order_id')
  const printers = ['target_printer', 'target_printer_alias', 'printer_name', 'printerName']
  logRemoval(taskId, 'received', sn, firstOf(task, ...printers))
  handler._safeSend('print-queue-updated', undefined)
  return { success: true, message: t('main.queue.pendingDeleted') }
}

async function deleteRecord(
  handler: Handler,
  taskId: string,
  taskType: string,
  lists: RecordType[],
): Promise<QueueReply> {
  const store = handler.queueManager
  const find = (list: RecordType) => handler.readRecordsFile()[list].find(({ id }) => id === taskId)
  for (const list of lists) {
    const record = find(list)
    if (!store || !record) continue
    await madeInMemory(store.removeFromRecords(taskId, list), () => !find(list))
    const sn = firstOf(record, 'order_sn', 'orderSn', 'order_id')
    const printers = ['targetPrinter', 'target_printer', 'printerName', 'printer_name']
    logRemoval(taskId, taskType, sn, firstOf(record, ...printers))
    handler._safeSend('print-records-updated', handler.readRecordsFile())
    return { success: true, message: t('main.queue.deleted') }
  }
  return refuse('main.queue.notFound')
}

/** Tasks of older versions have other names for the same. */
function firstOf(task: PrintTask, ...names: string[]) {
  const fields = task as unknown as Record<string, unknown>
  return String(names.map((name) => fields[name]).find(Boolean) ?? '-')
}

function logRemoval(task_id: string, task_type: string, order_sn: string, printer_name: string) {
  const detail = `用户手动删除任务 - 订单:${order_sn}, 打印机:${printer_name}`
  const fields = { task_id, task_type, order_sn, printer_name, detail }
  getLocalLogger().info(LOG_ACTIONS.TASK_REMOVED, fields)
}
