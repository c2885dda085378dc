import type { ListedJob } from '../types'

interface PrinterJob {
  id: number
  document: string
  parts: string[]
  /** the program that prints it has handed over its last page */
  isWhole: boolean
  /** milliseconds of printing that are left */
  left: number
}

/** What drivers do to the list of their printer's jobs, or leave undone; a shared printer's PC may answer late. */
export const HABITS = [
  'none',
  'counts no pages',
  'renames jobs',
  'keeps printed jobs',
  'tells no fault',
  'answers late',
] as const

const SPOOLING = 0x8
const PRINTING = 0x10
const PRINTED = 0x80
/** for each part */
const PRINTING_MS = 3000
/** So many printed jobs stay in the list of a printer that keeps them. */
const KEPT_JOBS = 5
let jobs = 0

/**
 * A printer with its jobs. It outlasts every end of the program, and nothing in it runs: whoever looks
 * brings the jobs up to the present.
 */
export class TestPrinter {
  private readonly queue: PrinterJob[] = []
  private seen = performance.now()
  private ready = true
  private pausedUntil = 0
  private readonly printed: PrinterJob[] = []
  habit: (typeof HABITS)[number] = 'none'
  /** deleted while Windows sent them: nobody can tell whether something came out */
  readonly brokenOff: string[] = []

  constructor(
    readonly name: string,
    private readonly layIntoTray: (parts: string[]) => void,
    private readonly showFirstPage: (parts: string[]) => void,
  ) {}

  get isReady() {
    return this.ready
  }

  set isReady(ready: boolean) {
    this.look()
    this.ready = ready
  }

  /** Somebody has paused it in Windows: what has begun comes out. */
  get isPaused() {
    return performance.now() < this.pausedUntil
  }

  pause(ms: number) {
    this.look()
    this.pausedUntil = performance.now() + ms
  }

  /** What Windows says of it. */
  get looksReady() {
    return this.ready || this.habit === 'tells no fault'
  }

  get isBusy() {
    return this.look().length > 0
  }

  /** What the printer has begun and not ended. */
  get begun(): string[] {
    return this.look().find(hasBegun)?.parts ?? []
  }

  /** Windows has all of the job, and nothing has come of it. */
  isWaiting(id: number) {
    return this.look().some((job) => job.id === id && job.isWhole && !hasBegun(job))
  }

  /** What Windows lists. */
  get jobs(): ListedJob[] {
    const { habit } = this
    const printed = habit === 'keeps printed jobs' ? this.printed.slice(-KEPT_JOBS) : []
    return [...printed, ...this.look()].map((job) => ({
      Id: job.id,
      Document: habit === 'renames jobs' ? 'Document' : job.document,
      Status: printed.includes(job) ? PRINTED : this.statusOf(job),
      ...(habit === 'counts no pages'
        ? { TotalPages: 0, PagesPrinted: 0 }
        : { TotalPages: job.parts.length, PagesPrinted: this.pagesSent(job) }),
    }))
  }

  /** Windows sends it, whatever the printer makes of that. */
  private hasTurn(job: PrinterJob) {
    return job === this.queue[0] && job.isWhole && (hasBegun(job) || !this.isPaused)
  }

  private statusOf(job: PrinterJob) {
    return this.hasTurn(job) ? PRINTING : job.isWhole ? 0 : SPOOLING
  }

  /** Windows counts a page when it begins to send it, not when it is out. */
  private pagesSent(job: PrinterJob) {
    return Math.min(job.parts.length, pagesOut(job) + (this.hasTurn(job) ? 1 : 0))
  }

  /** Gives what ends the hand-over, and tells whether the job is still there. */
  take(document: string, parts: string[]) {
    const job = { id: ++jobs, document, parts, isWhole: false, left: parts.length * PRINTING_MS }
    this.look().push(job)
    return () => {
      const isThere = this.look().includes(job)
      job.isWhole = true
      return isThere
    }
  }

  /** The viewer goes on without the program that has started it. */
  endHandOvers() {
    for (const job of this.look()) job.isWhole = true
  }

  /** Windows' print service ends. It keeps the jobs that it has whole, and gives the others. */
  loseHalfJobs(): string[] {
    return this.look()
      .filter(({ isWhole }) => !isWhole)
      .flatMap(({ id }) => this.cancel(id))
  }

  /** Gives what does not come out now. */
  cancel(id: number): string[] {
    const job = this.look().find((one) => one.id === id)
    if (!job) return []
    if (this.hasTurn(job)) this.brokenOff.push(...job.parts)
    this.queue.splice(this.queue.indexOf(job), 1)
    return job.parts
  }

  private look() {
    let time = performance.now() - this.seen
    this.seen = performance.now()
    for (let job = this.queue[0]; this.ready && job?.isWhole && time > 0; job = this.queue[0]) {
      if (!hasBegun(job)) time = Math.min(time, performance.now() - this.pausedUntil)
      if (time <= 0) break
      const spent = Math.min(time, job.left)
      time -= spent
      job.left -= spent
      if (pagesOut(job)) this.showFirstPage(job.parts)
      if (job.left) break
      this.queue.shift()
      this.printed.push(job)
      this.layIntoTray(job.parts)
    }
    return this.queue
  }
}

const pagesOut = ({ parts, left }: PrinterJob) => parts.length - Math.ceil(left / PRINTING_MS)

const hasBegun = ({ parts, left }: PrinterJob) => left < parts.length * PRINTING_MS
