import { isRecent } from '../../shared/recent'
import { COVER } from './road/test-ledger'
import type { ListedJob } from './types'

/** What drivers do to the list of their printer's jobs. */
export const HABITS = [
  'none',
  'counts no pages',
  'counts copies',
  'keeps printed jobs',
  'tells no fault',
] as const
export type Habit = (typeof HABITS)[number]

interface Job {
  id: number
  document: string
  /** the names of the parts, each as often as it is to come out */
  sheets: string[]
  pages: number
  begunAt: number
  /** the viewer ends then, or was ended */
  viewerEndsAt: number
  /** milliseconds of printing that are done */
  printed: number
}

const HAND_OVER_MS = 1200
const PAGE_MS = 500
const PAGES_OF_ITEM = 6
/** The program looks at the list, and writes down what it sees. */
const NEWS_MS = 200
const STATUS = { SPOOLING: 0x8, PRINTING: 0x10, PRINTED: 0x80 }

/**
 * A printer that gets its documents page by page, from viewers that go on without the program. Nothing in it
 * runs: whoever looks brings it up to the present.
 */
export class SpoolingPrinter {
  habit: Habit = 'none'
  private queue: Job[] = []
  private readonly kept: Job[] = []
  /** of these parts only the first pages came out */
  readonly waste = new Set<string>()
  private nextId = 1
  private seen = Date.now()
  private works = true

  constructor(
    readonly name: string,
    private readonly layIntoTray: (sheets: string[]) => void,
    private readonly showFirstPage: (sheets: string[]) => void,
  ) {}

  get isReady() {
    return this.works
  }

  /** It is jammed, or its PC is off. */
  set isReady(works: boolean) {
    this.look()
    this.works = works
  }

  get looksReady() {
    return this.works || this.habit === 'tells no fault'
  }

  get isBusy() {
    return this.look().length > 0
  }

  /** A document has just begun to come or has just come, and nobody can have written that down. */
  get hasNews() {
    const times = this.look().flatMap(({ begunAt, viewerEndsAt }) => [begunAt, viewerEndsAt])
    return times.some((time) => isRecent(time, NEWS_MS))
  }

  get jobs(): ListedJob[] {
    const queued = this.look()
    const kept = this.habit === 'keeps printed jobs' ? this.kept : []
    return [...kept, ...queued].map((job) => ({
      Id: job.id,
      Document: job.document,
      Status: kept.includes(job) ? STATUS.PRINTED : statusOf(job),
      ...this.countPages(job),
    }))
  }

  take(document: string, sheets: string[]) {
    const isMerged = document.includes('merged_')
    // Copies of a single document are made by the printer.
    const counted = isMerged || this.habit === 'counts copies' ? sheets : [...new Set(sheets)]
    const pages = counted.map((name) => (name.endsWith(COVER) ? 1 : PAGES_OF_ITEM))
    while (this.jobs.some(({ Id }) => Id === this.nextId)) this.nextId++
    const job: Job = {
      id: this.nextId++,
      document,
      sheets,
      pages: pages.reduce<number>((sum, count) => sum + count, 0),
      begunAt: Date.now(),
      viewerEndsAt: Date.now() + HAND_OVER_MS,
      printed: 0,
    }
    this.look().push(job)
    return () => this.look().includes(job) || isOut(job)
  }

  cancel(id: number): string[] {
    const job = this.look().find((each) => each.id === id)
    this.queue = this.queue.filter((each) => each !== job)
    return job?.sheets ?? []
  }

  /** With the program ends nothing here. */
  endHandOvers() {}

  /** Windows or an installer does it: half a job looks whole from then on. Gives what nobody gets whole. */
  endViewers(): string[] {
    const halfJobs = this.look().filter(isSpooling)
    for (const job of halfJobs) job.viewerEndsAt = Date.now()
    return halfJobs.flatMap(({ sheets }) => sheets)
  }

  /** Without power half a job is gone. */
  loseHalfJobs(): string[] {
    return this.look()
      .filter(isSpooling)
      .flatMap(({ id }) => this.cancel(id))
  }

  /** The print service gives new jobs the ids of old ones. */
  startSpooler() {
    this.nextId = 1
  }

  private countPages(job: Job) {
    if (this.habit === 'counts no pages') return { TotalPages: 0, PagesPrinted: 0 }
    // Windows counts a page when it begins to send it.
    const sent = Math.floor(job.printed / PAGE_MS) + (job === this.queue[0] ? 1 : 0)
    return { TotalPages: pagesIn(job), PagesPrinted: Math.min(pagesIn(job), sent) }
  }

  private look() {
    const now = Date.now()
    let time = now - this.seen
    this.seen = now
    for (let job = this.queue[0]; this.works && job && time > 0; job = this.queue[0]) {
      if (isSpooling(job)) break
      time = Math.min(time, now - job.viewerEndsAt)
      const spent = Math.min(time, pagesIn(job) * PAGE_MS - job.printed)
      time -= spent
      job.printed += spent
      if (job.printed >= PAGE_MS) this.showFirstPage(job.sheets)
      if (!isOut(job)) break
      this.queue.shift()
      this.kept.push(job)
      if (pagesIn(job) === job.pages) this.layIntoTray(job.sheets)
      else for (const name of job.sheets) this.waste.add(name)
    }
    return this.queue
  }
}

const isSpooling = ({ viewerEndsAt }: Job) => Date.now() < viewerEndsAt

/** What the spooler has by now. */
function pagesIn({ pages, begunAt, viewerEndsAt }: Job) {
  const time = Math.min(Date.now(), viewerEndsAt) - begunAt
  return Math.floor((pages * time) / HAND_OVER_MS)
}

const isOut = (job: Job) => !isSpooling(job) && job.printed >= pagesIn(job) * PAGE_MS

const statusOf = (job: Job) =>
  (isSpooling(job) ? STATUS.SPOOLING : 0) | (job.printed ? STATUS.PRINTING : 0)
