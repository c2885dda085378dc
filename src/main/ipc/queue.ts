/*
 * Connects the page's printing requests to the queue handler, the printer health checker and the
 * snapshot. Two helpers shape the replies: `control` runs start, pause and resume directly, while
 * `change` awaits an operation on tasks and turns its failure into an answer. Pause, resume and a
 * successful clearing also send the page a message. No instance is kept between requests, so
 * registration may come before the print system exists.
 */
import { safeSendToRenderer } from '../../modules/base/safe-send'
import type { QueueRequests } from '../../shared/bridge/requests'
import { t } from '../../shared/messages'
import type { QueueReply } from '../../shared/records/queue-replies'
import type { PrintQueueHandler } from '../collaborators'
import type { ShellContext } from '../context'
import { listRealPrinters } from '../screen/real-printers'
import { orFailure } from './failures'
import { handleRequests } from './handle'
import { takeSnapshot } from './queue-snapshot'

/** Tabs of the print board that clear what they show; every other one clears all that is finished. */
const CLEARABLE_TABS = ['received', 'success', 'partial', 'failed']

/** Answers the requests about printing. Asks for the instances anew each time: they come late and change. */
export function register(ctx: ShellContext) {
  // Only the getters are taken out here. Calling one during registration and keeping its result
  // would freeze that instance, or null, for the whole run.
  const { getMainWindow, getAutoPrintQueueHandler, getPrinterHealthChecker } = ctx

  // Refuses with `message`, where `change` uses `error`. Nothing is caught here, so an operation
  // that throws makes the page's call reject.
  const control = <Reply extends QueueReply>(operate: (handler: PrintQueueHandler) => Reply) => {
    const handler = getAutoPrintQueueHandler()
    return handler ? operate(handler) : { success: false, message: t('main.ipc.handlerNotInit') }
  }

  /** `operate` gives nothing when the handler lacks the operation. */
  const change = (
    refusal: Parameters<typeof t>[0],
    operate: (handler: PrintQueueHandler) => Promise<QueueReply | undefined> | undefined,
  ) =>
    orFailure(async () => {
      const handler = getAutoPrintQueueHandler()
      // Both a missing handler and a missing operation end as null or undefined, and `??` turns
      // either into the refusal. A reply of `success: false` is an object and passes through
      // unchanged.
      return (await (handler && operate(handler))) ?? { success: false, error: t(refusal) }
    })

  // Cuts the reply down to two fields, so other data from the handler, such as a whole queue,
  // isn't sent along. A rejection passes through to `orFailure`.
  const brief = async (operation: Promise<QueueReply>) => {
    const { success, message } = await operation
    return { success, message }
  }

  handleRequests<QueueRequests>({
    'get-all-queue-and-records': () => takeSnapshot(ctx),
    'start-auto-print-queue': () => control((handler) => handler.start()),
    'pause-auto-print-queue': () =>
      control((handler) => {
        // The operation runs first, because the message carries its reply. It is sent whatever
        // `success` says, and the caller gets the same object.
        const reply = handler.pauseQueue()
        safeSendToRenderer(getMainWindow(), 'print-queue-paused', reply)
        return reply
      }),
    'resume-auto-print-queue': () =>
      control((handler) => {
        const reply = handler.resumeQueue()
        safeSendToRenderer(getMainWindow(), 'print-queue-resumed', reply)
        return reply
      }),
    'get-auto-print-queue-status': () =>
      getAutoPrintQueueHandler()?.getQueueStatus() ?? {
        isPaused: true,
        total: 0,
        received: 0,
        processing: 0,
        completed: 0,
        failed: 0,
      },
    'get-printer-offline-state': () => ({
      success: true,
      data: getPrinterHealthChecker()?.getAllOfflineState() ?? {},
    }),
    'is-printer-offline': (printerId) => ({
      success: true,
      isOffline: getPrinterHealthChecker()?.isPrinterOffline(printerId) ?? false,
    }),
    'retry-all-failed-items': (taskId) =>
      change('main.ipc.handlerNotInit', (handler) => brief(handler.retryAllFailedItems(taskId))),
    'retry-partial-failed-items': (taskId) =>
      change('main.ipc.handlerNotInit', (handler) =>
        brief(handler.retryPartialFailedItems(taskId)),
      ),
    'move-auto-print-task-to-top': (task) => {
      // Takes the bare id or an object that holds it. '5' and { taskId: '5' } both give '5'; null
      // or an object without an id gives an empty string, which is still passed to the handler.
      const taskId = typeof task === 'string' ? task : (task?.taskId ?? '')
      return change('main.ipc.handlerNotInit', (handler) => brief(handler.moveTaskToTop(taskId)))
    },
    'delete-queue-task': ({ taskId, taskType }) =>
      change('main.ipc.handlerNotInitDelete', (handler) =>
        handler.deleteQueueTask?.(taskId, taskType),
      ),
    'clear-queue-tasks': ({ tab }) =>
      change('main.ipc.handlerNotInitClear', async (handler) => {
        // An unknown name widens the clearing instead of stopping it: 'partial' stays 'partial',
        // but 'queue' or no tab becomes 'all'.
        const type = tab && CLEARABLE_TABS.includes(tab) ? tab : 'all'
        const reply = await handler.clearRecords?.(type)
        // Only a real clearing is announced. Without `clearRecords` the reply is undefined, no
        // message goes out, and `change` answers with the refusal.
        if (reply?.success) {
          safeSendToRenderer(getMainWindow(), 'print-records-updated', { cleared: true, type })
        }
        return reply
      }),
    'get-real-printer-list': () => listRealPrinters(getMainWindow()),
  })
}
