import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { SWITCHED_OFF, watchErrorText } from '../../windows-common-utils/verdicts'
import type { ListedJob } from '../types'
import { LastingState } from './lasting-state'
import { hasBegun, hasStatus, isDeleting, isPending, isStopped, jobIdOf } from './listed-job'
import type { Finding } from './printer-looks'

/** What is over sooner needs nobody. A timer can be early by a millisecond. */
const FAULT_MS = 4990
/** Who pauses a printer to change its paper resumes it soon. */
const PAUSE_MS = 30_000
/** Windows' own parts tell of a fault one after the other. */
const CHECKS_OF_NEWS = 3
/** Windows may tell of a fault for minutes after it is over. The next page takes less, whatever the last one took. */
const LONGEST_PAGE_MS = 60_000
const PAUSED = '打印机已在 Windows 中暂停，请在 Windows 中恢复打印'

/** A look at the printer itself. */
export interface PrinterCheck extends Finding {
  /** by a clock that stands still while the PC sleeps */
  at: number
  /** somebody has paused it in Windows */
  isPaused: boolean
}

/** A fault of the printer that lasts. */
export interface Trouble {
  fault: string
  since: number
}

/**
 * Why nothing comes out of the printer at which an order waits. The order's line on the board tells it meanwhile, and
 * the voice calls for somebody.
 */
export class Standstill {
  /** Somebody had paused the printer in Windows, or all jobs that wait there, when it was last checked. */
  isHeld = false
  /** So many looks at the printer are due: the list of its jobs tells something new of it. */
  private checksDue = 0
  /** since the last check */
  private hasGoneOn = false
  private before: ListedJob[] = []
  private readonly faulty = new LastingState(FAULT_MS)
  private readonly held = new LastingState(PAUSE_MS)
  private isShown = false
  private movedAt = performance.now()
  /** what the last page took */
  private pageMs = 0
  /** what the last check told */
  private told: string | undefined
  /** A page came out after Windows had told of it, and it still does. */
  private disproved: { cause: string; at: number } | undefined

  constructor(
    private readonly handler: Handler,
    private readonly printerName: string,
    private readonly taskId: string | undefined,
  ) {}

  get isNews() {
    return this.checksDue > 0 || this.faulty.isUndecided || this.held.isUndecided
  }

  /** All jobs of the printer: the order's own may be behind others. */
  see(jobs: ListedJob[]) {
    if (hasGoneOn(this.before, jobs)) {
      const now = performance.now()
      this.pageMs = now - this.movedAt
      this.movedAt = now
      this.hasGoneOn = true
      this.end()
    }
    if (this.before.some(isStopped) !== jobs.some(isStopped)) {
      this.checksDue = CHECKS_OF_NEWS
      // It has stopped since.
      this.hasGoneOn = false
    }
    this.before = jobs
  }

  hear({ at, fault, shortage, isPaused }: PrinterCheck): Trouble | undefined {
    const pending = this.before.filter(isPending)
    const isExplained = this.before.some(isStopped) === (fault !== undefined)
    this.checksDue = isExplained ? 0 : Math.max(0, this.checksDue - 1)
    const cause = fault ?? causeOf(pending[0], shortage)
    const isOver = this.hasGoneOn
    this.hasGoneOn = false
    this.doubt(cause, at, isOver)
    const wasHeld = this.isHeld
    // Somebody may have paused the jobs instead.
    this.isHeld = isPaused || (pending.length > 0 && pending.every(isPausedJob))
    // Whoever resumes it has mended it, and Windows may learn of that a little later.
    if (wasHeld && !this.isHeld) this.faulty.end()
    const faultySince = this.faulty.hear(cause !== undefined && !this.disproved, at)
    const heldSince = this.held.hear(cause === undefined && this.isHeld, at)
    if (isOver || this.disproved) return undefined
    this.show(cause ?? (this.isHeld ? PAUSED : undefined))
    const since = faultySince ?? heldSince
    if (since === undefined) return undefined
    // What has not begun is not taken back from a paused printer, and can wait there for days.
    const waitsOn = this.isHeld && !pending.some((job) => hasBegun(job) && !isPausedJob(job))
    this.handler._triggerPrinterAlert(this.printerName, 'printer_related', waitsOn ? at - since : 0)
    return fault && !waitsOn ? { fault, since } : undefined
  }

  private doubt(cause: string | undefined, at: number, isOver: boolean) {
    const { disproved } = this
    // A printer takes some pages into its memory also when its tray is empty.
    const patience = Math.min(2 * this.pageMs, LONGEST_PAGE_MS)
    const isNew = cause !== disproved?.cause
    if (isNew || (disproved && at - disproved.at > patience)) this.disproved = undefined
    if (isOver && cause !== undefined && cause === this.told) this.disproved = { cause, at }
    this.told = cause
  }

  /** Pages come out, or nobody waits for them any more. */
  end() {
    this.faulty.end()
    this.held.end()
    if (this.isShown) this.show(undefined)
  }

  /** Never fails: what the disk refuses, the store writes later. */
  private show(error: string | undefined) {
    const store = this.handler.queueManager
    const task = this.taskId === undefined ? undefined : store?.getTask(this.taskId)
    this.isShown = error !== undefined
    if (!task || task.error === error) return
    store?.updateTask(task.id, { error }).catch(() => {})
  }
}

const isPausedJob = (job: ListedJob) => hasStatus(job, 'PAUSED')

/** Some ports tell a fault only with the job that they do not get rid of. */
function causeOf(job?: ListedJob, shortage?: string) {
  if (!job || !isStopped(job)) return undefined
  // Of a printer that waits for paper of another size Windows says "low paper".
  if (shortage) return shortage
  if (hasStatus(job, 'OFFLINE')) return SWITCHED_OFF
  return watchErrorText(hasStatus(job, 'PAPER_OUT') ? 'no_paper' : 'printer_error')
}

/** A first page counts as sent also when the tray is empty: only a later one tells, or a job that is through. */
function hasGoneOn(before: ListedJob[], jobs: ListedJob[]) {
  const now = new Map(jobs.map((job) => [jobIdOf(job), job]))
  return before.some((job) => {
    if (!isPending(job) || !hasBegun(job)) return false
    const later = now.get(jobIdOf(job))
    if (!later || !isPending(later))
      return !later || !isDeleting(later) || hasStatus(later, 'PRINTED', 'SENT')
    return Number(later.PagesPrinted) > Math.max(1, Number(job.PagesPrinted))
  })
}
