import { now } from './test-clock'

/** How the program that prints takes its time for one document, in milliseconds. */
export interface Pace {
  /** so long it waits for its printer, or for an answer to what the driver asks */
  wait?: number
  takes: number
  /** it never ends, and the last pages may never come */
  hangs?: 'in the middle' | 'at the end'
}

/** Windows gives the numbers away again, but not within a test. */
let processes = 1000

/** The program that hands one document to Windows, page by page. It lives on without the one that has started it. */
export class TestViewer {
  readonly pid = ++processes
  private readonly startedAt = now()
  private entersAt: number
  /** its first page, or later by what the print service let it wait */
  private beginsAt: number
  private wholeAt: number
  private stopsAt = Infinity
  private hasEnded = false

  constructor(
    private readonly pages: number,
    private readonly pace: Pace,
  ) {
    this.entersAt = this.startedAt + Math.round(pace.wait ?? 0)
    this.beginsAt = this.entersAt
    this.wholeAt = this.entersAt + Math.round(pace.takes)
    if (pace.hangs === 'in the middle') this.stopsAt = this.entersAt + pace.takes / 2
  }

  /** Its printer has a job of it. */
  get hasEntered() {
    return now() >= this.entersAt && this.stopsAt >= this.entersAt
  }

  /** Windows has all pages. */
  get isDone() {
    return now() >= this.wholeAt && this.stopsAt >= this.wholeAt
  }

  /** It is still to bring a page, or seems so. */
  get isHandingOver() {
    return !this.hasEnded && !this.isDone
  }

  get isAtWork() {
    return !this.hasEnded && (!this.isDone || this.pace.hangs !== undefined)
  }

  /** Until it is done, unless it hangs. */
  get timeLeft() {
    return this.wholeAt - now()
  }

  /** From then on nothing comes any more. */
  get lastPageAt() {
    return Math.min(this.wholeAt, this.stopsAt)
  }

  /** What Windows has by now. */
  get pagesSent() {
    if (this.isDone) return this.pages
    const time = Math.min(now(), this.lastPageAt) - this.beginsAt
    return Math.max(0, Math.floor((this.pages * time) / this.pace.takes))
  }

  /** What happened last, for whoever may just be writing it down. */
  get newsAt() {
    const times = [this.startedAt, this.entersAt, this.lastPageAt]
    return Math.max(...times.filter((at) => at <= now()))
  }

  /** The print service does not answer it. */
  hold(ms: number) {
    if (!this.isHandingOver) return
    if (!this.hasEntered) this.entersAt += ms
    this.beginsAt += ms
    this.wholeAt += ms
    this.stopsAt += ms
  }

  /** What Windows has of a document by then looks whole. */
  end() {
    if (!this.isDone) this.stopsAt = Math.min(this.stopsAt, now())
    this.hasEnded = true
  }
}
