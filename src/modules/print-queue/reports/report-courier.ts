import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { RECORD_TYPES, type RecordsData } from '../../../shared/records/queue-data'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { isReportDue, isShown, isUntold } from '../../task-store/task-states'
import { logQueueFault } from '../queue-fault'
import { isOutdated, isTakenBack, mustWait } from './api-notify'
import { allEntries, filesByKey, findDueReports, type Report, toReport } from './due-reports'
import { itemKey } from './status-report'

/** A cloud that is back after a day must not get hundreds of reports at once. */
const MOST_AT_ONCE = 4
const LOOK_INTERVAL_MS = 5000
/** After a report that did not arrive; the pauses grow until one does. */
const FIRST_PAUSE_MS = 10_000
const LONGEST_PAUSE_MS = 2 * 60_000

/** A report that the cloud did not take. */
interface Refusal {
  /** how many others it had taken by then */
  arrived: number
  /** how often it took others since, and refused this one again */
  times: number
  until: number
}

/**
 * Tells the cloud how the order items fare, while the printing goes on. What it has not heard of an item's
 * end is noted in the task store with the item itself, and told until it has arrived, also after a restart.
 */
export class ReportCourier {
  /** by order item: what its run has said last, until it is on its way */
  private readonly news = new Map<string, Report>()
  private readonly underway = new Map<string, Report>()
  /** by order item: what the task store has, and the entries from which that was found out */
  private due = new Map<string, Report>()
  private dueIn: PrintTask[] = []
  /** by item, the latest last */
  private readonly refusals = new Map<string, Refusal>()
  /** by task: the archiving that is not on disk yet */
  private readonly archivings = new Map<string, Promise<unknown>>()
  /** the last report did not arrive: now one at a time goes to see whether the cloud is back */
  isAway = false
  private pause = FIRST_PAUSE_MS
  private quietUntil = 0
  private arrived = 0
  /** tasks whose notes have changed since the last write */
  private readonly told = new Set<string>()

  constructor(private readonly handler: Handler) {
    // Whatever would have to call it may have been missed.
    const look = () => {
      this.save()
      this.lookAnew()
    }
    setInterval(look, LOOK_INTERVAL_MS).unref()
  }

  /** A run says what has just become of some items of its task. */
  announce(task: PrintTask, items: OrderItem[]) {
    const files = filesByKey(task)
    for (const item of items) {
      const key = itemKey(task, item)
      const own = files.get(key)
      const report = toReport(key, task, own?.includes(item) ? own : [item])
      if (!report) continue
      this.news.delete(key)
      this.news.set(key, report)
    }
    this.go()
  }

  /** The cloud is told nothing that a power cut could undo. */
  async tellAfter(archiving: Promise<unknown>, taskId: string) {
    this.archivings.set(taskId, archiving)
    await archiving.catch(() => {})
    if (this.archivings.get(taskId) === archiving) this.archivings.delete(taskId)
    this.lookAnew()
  }

  /** The cloud may be back. */
  hurry() {
    this.refusals.clear()
    this.expectCloud()
    this.lookAnew()
  }

  private lookAnew() {
    this.dueIn = []
    this.due.clear()
    this.go()
  }

  private go() {
    try {
      for (let report = this.next(); report; report = this.next()) void this.tell(report)
    } catch (error) {
      logQueueFault('状态上报异常:', error)
    }
  }

  private next(): Report | undefined {
    const hasRoom = this.underway.size < (this.isAway ? 1 : MOST_AT_ONCE)
    // What is news of an order item takes the place of what was to be told of it before.
    for (const key of hasRoom ? this.news.keys() : this.underway.keys()) {
      const report = this.news.get(key)
      this.news.delete(key)
      if (report && this.isNews(report)) return report
    }
    return hasRoom && performance.now() >= this.quietUntil ? this.nextDue() : undefined
  }

  /** Once its run is over, the task store tells how an item has ended. */
  private isNews({ key, task, files, status }: Report) {
    const { _heldTasks, queueManager } = this.handler
    if (!_heldTasks.holds(task) || mustWait(this.handler, task, status)) return false
    const isQueued = queueManager?.getTask(task.id) !== undefined
    // An order that was cancelled and pushed anew meanwhile is not the one that has come out.
    if (status === 'completed')
      return isQueued || !queueManager?.queue.some((other) => has(other, key))
    return isQueued && toReport(key, task, files)?.status === status
  }

  private nextDue(): Report | undefined {
    const due = this.findDue()
    if (!due.size) this.refusals.clear()
    const mayGo = ({ key, task, status }: Report) =>
      !this.underway.has(key) && !mustWait(this.handler, task, status)
    for (const [key, report] of due) {
      if (!report.files.some(isReportDue)) due.delete(key)
      else if (!this.refusals.has(key) && mayGo(report)) return report
    }
    const now = performance.now()
    for (const [key, { until }] of this.refusals) {
      const report = due.get(key)
      if (until <= now && report && mayGo(report)) return report
    }
    return undefined
  }

  /** There can be thousands: they are looked for once, until an entry comes, goes or is replaced. */
  private findDue() {
    const { queueManager, _heldTasks } = this.handler
    const entries = queueManager ? allEntries(queueManager) : []
    const isKnown = (entry: PrintTask, at: number) => entry === this.dueIn[at]
    if (!queueManager || (entries.length === this.dueIn.length && entries.every(isKnown))) {
      return this.due
    }
    this.dueIn = entries
    this.due = findDueReports(queueManager, ({ id }, isQueued) =>
      isQueued ? !_heldTasks.isHeld(id) : !this.archivings.has(id),
    )
    return this.due
  }

  private async tell(report: Report) {
    const { key, item, task, files, status } = report
    this.underway.set(key, report)
    const ends = files.map(endOf)
    const message = status === 'failed' ? item.error_message : undefined
    const reply = await this.handler
      .updateOrderItemStatusViaApi(item, task, status, message)
      .catch(() => null)
    // Newer news of the item has gone out meanwhile.
    if (this.underway.get(key) !== report) return
    this.underway.delete(key)
    const isOver =
      isOutdated(this.handler, item, task, status) || isTakenBack(this.handler, task, status)
    if (reply) this.noteArrival(report, ends)
    else if (!isOver) this.noteRefusal(key)
    // Whatever the reason, it does not go again before the next look.
    else this.due.delete(key)
    this.go()
    if (!this.underway.size) this.save()
  }

  /** The run has a copy of the task, and the store may have got another one meanwhile. */
  private noteArrival({ key, task, files, status }: Report, ends: string[]) {
    this.arrived++
    this.refusals.delete(key)
    this.expectCloud()
    const store = this.handler.queueManager
    if (status === 'processing' || !store) return
    const copies = [task, ...allEntries(store).filter(({ id }) => id === task.id)]
    for (const [index, file] of files.entries()) {
      const place = task.items?.indexOf(file) ?? -1
      for (const { items } of copies) {
        const copy = items?.[place]
        if (copy && endOf(copy) === ends[index]) copy.reportDue = false
      }
    }
    this.told.add(task.id)
  }

  /** One that is refused while others arrive is at fault itself, and holds up nobody. */
  private noteRefusal(key: string) {
    const now = performance.now()
    const last = this.refusals.get(key)
    const isAtFault = last !== undefined && last.arrived < this.arrived
    const times = (last?.times ?? 0) + (isAtFault ? 1 : 0)
    const until = times ? now + Math.min(FIRST_PAUSE_MS * 4 ** times, 30 * LONGEST_PAUSE_MS) : 0
    this.refusals.delete(key)
    this.refusals.set(key, { arrived: this.arrived, times, until })
    // Of several that were under way when it went, the first one tells.
    if (isAtFault || now < this.quietUntil) return
    this.isAway = true
    // Many terminals must not come back in step.
    this.quietUntil = now + this.pause * (0.8 + 0.4 * Math.random())
    this.pause = Math.min(this.pause * 2, LONGEST_PAUSE_MS)
  }

  private expectCloud() {
    this.isAway = false
    this.pause = FIRST_PAUSE_MS
    this.quietUntil = 0
  }

  /** One write for many reports: what a stop takes is told once more. */
  private save() {
    const store = this.handler.queueManager
    if (!this.told.size || !store) return
    const queued = [...this.told].filter((id) => store.getTask(id))
    if (queued.length) store.changeQueue(() => {}).catch(() => {})
    if (queued.length < this.told.size) store.changeRecords(dropTold).catch(() => {})
    this.told.clear()
  }
}

const has = (task: PrintTask, key: string) =>
  task.items?.some((item) => itemKey(task, item) === key) ?? false

/** Deleted records have stayed for their reports only. */
function dropTold(records: RecordsData) {
  for (const type of RECORD_TYPES) {
    records[type] = records[type].filter((entry) => isShown(entry) || isUntold(entry))
  }
}

/** Tells whether an item has ended anew while its report was on the way. */
const endOf = ({ status, error_type, error_message }: OrderItem) =>
  [status, error_type, error_message].join()
