import type { HandedOverJob, PrintTask } from '../../shared/records/print-task'
import type { ResetTaskInfo } from '../../shared/records/queue-data'
import { delay, within } from '../../shared/time-limit'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { giveUpWaiting } from './give-up'
import { HandOver, isHandedOver, isOpen } from './hand-over'
import { completeItem } from './item-states'
import { removeJob } from './job-removal'
import { PrintRun } from './print-run'
import { printerOf } from './queue-ops'
import type { Submission } from './submissions'
import { isDeleting, isSpooling, jobIdOf, SubmittedJob } from './submitted-job'
import { isCancelled } from './taken-back'
import type { JobConfirmResult, ListedJob, TaskPrintJob } from './types'

/** The question to the operator does not wait longer than this for the spooler. */
const FIRST_LOOK_MS = 2000
const LOOK_INTERVAL_MS = 200
/** After a start of Windows its spooler may need a minute, and nobody answers for longer. */
const PATIENCE_MS = 2 * 60_000

/**
 * What a stop of the program has left with Windows, which goes on printing it. An order that Windows has
 * whole is seen through like any submitted one, and nobody is asked about it.
 */
export const afterStop = {
  /** Gives the interrupted tasks about which somebody has to decide. */
  async followHandedOver(this: Handler, interrupted: ResetTaskInfo[]): Promise<ResetTaskInfo[]> {
    // At once, before anybody else can touch them.
    const others = interrupted.filter(({ id }) => !followIfHandedOver(this, id))
    const looks = others.map(({ id }) => watchBegun(this, id))
    await within(FIRST_LOOK_MS, Promise.all(looks), undefined)
    return others.filter(({ id }) => !followIfHandedOver(this, id))
  },

  /**
   * Carries out what was decided about an interrupted task. What Windows has whole counts as printed, what
   * it has half is deleted first. Fails when the disk refuses the change, which the store writes later.
   */
  async endInterruption(this: Handler, taskId: string, isWanted: boolean): Promise<void> {
    await takeBackBegun(this, taskId)
    const store = this.queueManager
    if (!store?.getTask(taskId) || followIfHandedOver(this, taskId)) return
    const counted = store.changeQueue((queue) => countHandedOver(queue, taskId))
    const ended = isWanted
      ? store.updateTask(taskId, { wasProcessing: false })
      : giveUpWaiting(this, taskId)
    if (isWanted && !this.isPaused) void this.startAllPrinterQueues()
    await Promise.all([counted, ended])
  },
}

/** Sees an order through of which Windows has everything. False: somebody has to decide about it. */
function followIfHandedOver(handler: Handler, taskId: string): boolean {
  const queued = handler.queueManager?.getTask(taskId)
  if (!queued || !isHandedOver(queued)) return false
  const task = structuredClone(queued)
  const printerName = printerOf(task)
  handler._heldTasks.hold(printerName, task)
  const isPrinting = { status: 'processing', wasProcessing: false } as const
  void handler._writeBackFallbackTaskState(task, isPrinting)
  const run = new PrintRun(task, handler.readQueueFile(false), printerName)
  const submissions = (task.handedOver ?? []).flatMap((note) => toSubmissions(handler, run, note))
  // Nothing is left of the time that the print was to take.
  void handler._confirmFallbackJobsInBackground(run, submissions, -Infinity)
  return true
}

/** One for each part of the document that has not ended yet; they share its job. */
function toSubmissions(handler: Handler, run: PrintRun, note: HandedOverJob): Submission[] {
  const { task } = run
  const document = { filePath: note.document, copies: 1, pageCount: 1 }
  const jobs = note.items.flatMap((itemIndex): TaskPrintJob[] => {
    const orderItem = task.items?.[itemIndex]
    if (!orderItem || !isOpen(orderItem)) return []
    return [{ ...document, type: 'order_item', orderItem, itemIndex, paperSize: '' }]
  })
  if (note.hasCover && !task.pickup_code_printed) jobs.unshift({ ...document, type: 'pickup_code' })
  if (!jobs.length) return []
  const jobConfirmPromise = follow(handler, run, note, new HandOver(handler, run, jobs, note))
  const jobEntered = { entered: true }
  const result = { success: true, submitSnapshotIds: null, jobEntered } as const
  return jobs.map((job) => {
    const takeBack = () => {
      if (job.orderItem) job.orderItem.print_started_time = null
    }
    return { job, result, jobConfirmPromise, takeBack }
  })
}

/** A job that has left the printer's queue has come out. */
async function follow(
  handler: Handler,
  { task, printerName }: PrintRun,
  note: HandedOverJob,
  handOver: HandOver,
): Promise<JobConfirmResult> {
  const { job, found } = findJob(handler, task, note, await listWhenPossible(handler, printerName))
  if (!found.length) return { confirmed: true }
  job.handOver = handOver
  job.isCancelled = () => isCancelled(handler, task)
  return handler._confirmPrintJobAfterSubmit(printerName, job)
}

/**
 * The viewer goes on without the program that has started it, and the printer may be through with the
 * document before anybody answers. Completes with the first look.
 */
async function watchBegun(handler: Handler, taskId: string): Promise<void> {
  const startedAt = performance.now()
  const look = async () => {
    const task = handler.queueManager?.getTask(taskId)
    if (!task?.wasProcessing || !begunIn(task).length) return false
    const whole = await findWhole(handler, task)
    // Somebody has answered meanwhile.
    if (handler._isTaskBeingExecuted(taskId)) return false
    noteAsWhole(handler, whole)
    return performance.now() - startedAt < PATIENCE_MS
  }
  const goOn = async () => {
    do await delay(LOOK_INTERVAL_MS)
    while (await look())
  }
  if (await look()) void goOn()
}

interface WholeJob {
  note: HandedOverJob
  ids: number[]
}

/** What was only begun when the program ended, and what Windows has got whole by now. */
async function findWhole(handler: Handler, task: PrintTask): Promise<WholeJob[]> {
  const jobs = (await list(handler, printerOf(task))) ?? []
  return begunIn(task).flatMap((note) => {
    const { job, found } = findJob(handler, task, note, jobs)
    return isComplete(found, note) ? { note, ids: [...job.ids] } : []
  })
}

function noteAsWhole({ queueManager }: Handler, whole: WholeJob[]) {
  if (!whole.length) return
  const change = () => {
    for (const { note, ids } of whole) Object.assign(note, { isWhole: true, ids })
  }
  queueManager?.changeQueue(change).catch(() => {})
}

/** Deletes what Windows has got half; nobody else may touch the task meanwhile. */
async function takeBackBegun(handler: Handler, taskId: string): Promise<void> {
  const task = handler.queueManager?.getTask(taskId)
  if (!task || !begunIn(task).length) return
  const printerName = printerOf(task)
  handler._heldTasks.hold(printerName, structuredClone(task))
  try {
    const jobs = await listWhenPossible(handler, printerName)
    noteAsWhole(handler, await findWhole(handler, task))
    for (const note of begunIn(task)) {
      const { job, found } = findJob(handler, task, note, jobs)
      const removal = found.length && (await removeJob(handler, printerName, job))
      if (removal === 'left') noteAsWhole(handler, [{ note, ids: [...job.ids] }])
    }
  } finally {
    handler._heldTasks.release(taskId)
  }
}

/** Half a job looks whole once its viewer has ended, as with the session of Windows: then its pages tell. */
function isComplete(found: ListedJob[], { pageCount, ids }: HandedOverJob) {
  if (!found.length || found.some((job) => isSpooling(job) || isDeleting(job))) return false
  const pages = found.reduce((sum, { TotalPages }) => sum + Number(TotalPages ?? 0), 0)
  // Some drivers count none. One with an id has been whole before, and was to be deleted.
  return !pages || pages >= pageCount || ids.length > 0
}

const begunIn = ({ handedOver = [] }: PrintTask) => handedOver.filter(({ isWhole }) => !isWhole)

/**
 * What the printer has now of a document. Its name alone does not tell: there may be another print of the same
 * file. Nor does its id, which a spooler that has started anew gives to another job.
 */
function findJob(handler: Handler, task: PrintTask, note: HandedOverJob, listed: ListedJob[]) {
  const { document, before, ids } = note
  const others = (handler.queueManager?.queue ?? [])
    .filter((other) => other.id !== task.id && printerOf(other) === printerOf(task))
    .flatMap(({ handedOver = [] }) => handedOver)
  const isOwn = (each: ListedJob) => {
    const id = jobIdOf(each) ?? Number.NaN
    return ids.length ? ids.includes(id) : !others.some((other) => other.ids.includes(id))
  }
  const isUnsure =
    !before || others.some((other) => !other.ids.length && other.document === document)
  const job = new SubmittedJob(before ?? [], document)
  return { job, found: job.find(ids.length || !isUnsure ? listed.filter(isOwn) : []) }
}

function countHandedOver(queue: PrintTask[], taskId: string) {
  const task = queue.find(({ id }) => id === taskId)
  if (!task) return
  for (const { isWhole, items, hasCover } of task.handedOver ?? []) {
    if (!isWhole) continue
    if (hasCover) task.pickup_code_printed = true
    for (const at of items) {
      const item = task.items?.[at]
      if (!item || !isOpen(item)) continue
      completeItem(item)
    }
  }
  delete task.handedOver
}

/** Undefined: the spooler does not answer, or there is no job list. */
async function list(handler: Handler, printerName: string): Promise<ListedJob[] | undefined> {
  try {
    return await handler._printersNativeModule?.listActiveJobs(printerName)
  } catch {
    return undefined
  }
}

/** Waits for the spooler, but not for ever: its printer may be gone. */
async function listWhenPossible(handler: Handler, printerName: string): Promise<ListedJob[]> {
  const startedAt = performance.now()
  while (handler._printersNativeModule && performance.now() - startedAt < PATIENCE_MS) {
    const jobs = await list(handler, printerName)
    if (jobs) return jobs
    await delay(LOOK_INTERVAL_MS)
  }
  return []
}
