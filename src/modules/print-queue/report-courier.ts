import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES, type RecordsData } from '../../shared/records/queue-data'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { isShown, isUntold } from '../task-store/untold'
import { allEntries, findDueReports, type Report } from './due-reports'
import { isFinal } from './item-states'
import { logQueueFault } from './queue-fault'
import { itemKey, type ReportedStatus } from './status-report'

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
  /** by item: what its run has said last, until it is on its way */
  private readonly news = new Map<string, Report>()
  private readonly underway = new Map<string, Report>()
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
    setInterval(() => this.look(), LOOK_INTERVAL_MS).unref()
  }

  /** A run says what has just become of its task's items. */
  announce(task: PrintTask, items: OrderItem[]) {
    for (const item of items) {
      const key = itemKey(task, item)
      this.news.delete(key)
      this.news.set(key, { key, item, task, status: item.status as ReportedStatus })
    }
    this.go()
  }

  /** The cloud is told nothing that a power cut could undo. */
  async tellAfter(archiving: Promise<unknown>, taskId: string) {
    this.archivings.set(taskId, archiving)
    await archiving.catch(() => {})
    if (this.archivings.get(taskId) === archiving) this.archivings.delete(taskId)
    this.go()
  }

  /** The cloud may be back. */
  hurry() {
    this.refusals.clear()
    this.expectCloud()
    this.go()
  }

  private look() {
    this.save()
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
    for (const report of this.news.values()) {
      const isNews = this.isNews(report)
      // It takes the place of what was to be told of the item before.
      if (isNews && !hasRoom && !this.underway.has(report.key)) continue
      this.news.delete(report.key)
      if (isNews) return report
    }
    return hasRoom && performance.now() >= this.quietUntil ? this.nextDue() : undefined
  }

  /** Once its run is over, the task store tells how an item has ended. */
  private isNews({ item, task, status }: Report) {
    const { _heldTasks, queueManager } = this.handler
    if (!_heldTasks.holds(task)) return false
    if (status === 'completed') return true
    return queueManager?.getTask(task.id) !== undefined && isFinal(item) === (status === 'failed')
  }

  private nextDue(): Report | undefined {
    const { queueManager, _heldTasks } = this.handler
    if (!queueManager) return undefined
    const due = findDueReports(queueManager, ({ id }, isQueued) =>
      isQueued ? !_heldTasks.isHeld(id) : !this.archivings.has(id),
    )
    if (!due.length) this.refusals.clear()
    const waiting = due.filter(({ key }) => !this.underway.has(key))
    const untried = waiting.find(({ key }) => !this.refusals.has(key))
    if (untried) return untried
    const now = performance.now()
    const reports = new Map(waiting.map((report) => [report.key, report]))
    for (const [key, { until }] of this.refusals) {
      if (until <= now && reports.has(key)) return reports.get(key)
    }
    return undefined
  }

  private async tell(report: Report) {
    const { key, item, task, status } = report
    this.underway.set(key, report)
    const end = endOf(item)
    const message = status === 'failed' ? item.error_message : undefined
    const reply = await this.handler
      .updateOrderItemStatusViaApi(item, task, status, message)
      .catch(() => null)
    // Newer news of the item has gone out meanwhile.
    if (this.underway.get(key) !== report) return
    this.underway.delete(key)
    if (reply) this.noteArrival(report, end)
    else this.noteRefusal(key)
    this.go()
    if (!this.underway.size) this.save()
  }

  private noteArrival({ key, item, task, status }: Report, end: string) {
    this.arrived++
    this.refusals.delete(key)
    this.expectCloud()
    if (status === 'processing' || !this.handler.queueManager) return
    const stored = allEntries(this.handler.queueManager).filter(({ id }) => id === task.id)
    const copies = stored.flatMap((entry) => entry.items ?? [])
    for (const copy of [item, ...copies]) {
      if (itemKey(task, copy) === key && endOf(copy) === end) copy.reportDue = false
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
    if (isAtFault) return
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

/** Deleted records have stayed for their reports only. */
function dropTold(records: RecordsData) {
  for (const type of RECORD_TYPES) {
    records[type] = records[type].filter((entry) => isShown(entry) || isUntold(entry))
  }
}

/** Tells whether an item has ended anew while its report was on the way. */
const endOf = ({ status, error_type, error_message }: OrderItem) =>
  [status, error_type, error_message].join()
