import type { HandedOverJob, PrintTask } from '../../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { removeJob } from '../jobs/job-removal'
import { printerOf } from '../queue-ops'
import { isCancelled } from '../taken-back'
import {
  type BegunDocument,
  findDocuments,
  findWhenPossible,
  untilNextLook,
} from './begun-documents'
import { endViewer } from './earlier-viewers'

/** Documents that were on their way to Windows when the program stopped. */
const begunIn = ({ handedOver = [] }: PrintTask) => handedOver.filter(({ isWhole }) => !isWhole)

/** Of what never came that far there is nothing to look for. */
const hasReachedWindows = ({ handedOver = [] }: PrintTask) => handedOver.length > 0

/** Its viewer is at work, and the printer has got nothing yet. */
const isWaiting = ({ state, job }: BegunDocument) => state === 'coming' && !job.hasEntered

/**
 * The viewer goes on without the program that has started it, and the printer may be through with the document
 * before anybody answers the question about it. Completes when no viewer is seen at work.
 */
export function watchBegun(handler: Handler, taskId: string): Promise<void> {
  const isUndecided = (task: PrintTask | undefined) =>
    task?.wasProcessing === true &&
    hasReachedWindows(task) &&
    handler.queueManager?.getTask(taskId) === task &&
    !handler._isTaskBeingExecuted(taskId)
  return new Promise((resolve) => {
    const watch = async () => {
      const startedAt = performance.now()
      let task = handler.queueManager?.getTask(taskId)
      while (task && isUndecided(task)) {
        const documents = await findDocuments(handler, task, begunIn(task))
        if (isUndecided(task)) void noteStates(handler, documents)
        if (!documents?.some(({ state }) => state === 'coming')) resolve()
        await untilNextLook(startedAt)
        if (isCancelled(handler, task)) await withdraw(handler, task)
        task = handler.queueManager?.getTask(taskId)
      }
      resolve()
    }
    void watch()
  })
}

/** Its order was cancelled before it went on. What has begun to come out does. */
async function withdraw(handler: Handler, task: PrintTask) {
  for (const note of begunIn(task)) await endViewer(handler, note)
  const documents = await findDocuments(handler, task, task.handedOver ?? [])
  for (const { job } of documents ?? []) {
    if (job.hasEntered) await removeJob(handler, printerOf(task), job, { unlessBegun: true })
  }
}

/**
 * Deletes what Windows has got half; nobody else may touch the task meanwhile. `isWanted`: what still comes may
 * come, since another try would bring its first pages once more.
 */
export async function deleteHalves(
  handler: Handler,
  taskId: string,
  isWanted: boolean,
): Promise<void> {
  const task = handler.queueManager?.getTask(taskId)
  if (!task || !begunIn(task).length) return
  const printerName = printerOf(task)
  handler._heldTasks.hold(printerName, structuredClone(task))
  try {
    await endWaitingViewers(handler, task)
    const isAwaited = (document: BegunDocument) =>
      isWaiting(document) || (isWanted && document.state === 'coming' && document.isAtWork)
    const documents = await findWhenPossible(handler, task, begunIn(task), { isAwaited })
    for (const document of documents) {
      // Its viewer cannot be ended, and would print beside the next try.
      if (isWaiting(document)) document.state = 'unknown'
    }
    void noteStates(handler, documents)
    const unfinished = documents.filter(({ state }) => state === 'coming' || state === 'half')
    // Should the program stop now, a document that is gone has not come out.
    await changeNotes(handler, unfinished, () => ({ isUnderWay: false }))
    for (const document of unfinished) {
      const isCutOff = await endViewer(handler, document.note)
      const removal = await removeJob(handler, printerName, document.job)
      const hasCome = removal === 'left' && document.state === 'coming' && !isCutOff
      if (hasCome) void noteStates(handler, [{ ...document, state: 'whole' }])
    }
    if (isCancelled(handler, task)) await withdraw(handler, task)
  } finally {
    handler._heldTasks.release(taskId)
  }
}

/** One that still waits for its printer would print beside the next try. */
async function endWaitingViewers(handler: Handler, task: PrintTask) {
  const documents = (await findDocuments(handler, task, begunIn(task))) ?? []
  const waiting = documents.filter(isWaiting)
  for (const document of waiting) {
    const { isUnderWay } = document.note
    // Should the program stop between the two, a viewer that was ended must not look like one that was done.
    await changeNotes(handler, [document], () => ({ isUnderWay: false }))
    if (await endViewer(handler, document.note)) continue
    await changeNotes(handler, [document], () => ({ isUnderWay }))
  }
}

/** What a look has shown, for the time when the job has left the queue. */
function newsOf({ state, job, name, note }: BegunDocument): Partial<HandedOverJob> | undefined {
  if (state === 'whole') return { isWhole: true, ids: [...job.ids], document: name }
  if (state === 'unknown') return { isWhole: true, isInDoubt: true }
  // Its pages come out, and it leaves the queue like any other.
  if (state === 'half') return note.isUnderWay ? { isUnderWay: false } : undefined
  return job.hasEntered && !note.hasEntered ? { hasEntered: true } : undefined
}

const noteStates = (handler: Handler, documents: BegunDocument[] = []) =>
  changeNotes(handler, documents.filter(newsOf), newsOf)

/** Never fails: what the disk refuses, the store writes later. */
async function changeNotes(
  { queueManager }: Handler,
  documents: BegunDocument[],
  change: (document: BegunDocument) => Partial<HandedOverJob> | undefined,
) {
  if (!documents.length) return
  const changed = queueManager?.changeQueue(() => {
    for (const document of documents) Object.assign(document.note, change(document))
  })
  await changed?.catch(() => {})
}
