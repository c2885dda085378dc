import type { ListedJob } from '../types'
import { isDeleting, isSpooling } from './listed-job'
import type { SubmittedJob } from './submitted-job'
import { WakingClock } from './waking-clock'

/** A document on its way from the viewer into its printer's queue, from look to look. */
export class Spooling {
  /** Windows has all of it: it prints, whatever becomes of the viewer */
  isWhole = false
  readonly #clock = new WakingClock()
  #grownAt = this.#clock.now()
  #pages = 0
  #size = 0
  /** since the look before */
  #newPages = 0
  #isInterrupted = false

  constructor(
    private readonly job: SubmittedJob,
    /** of the document; infinite where nobody has counted them */
    private readonly pageCount: number,
  ) {}

  /** So long the spooler has not got any more of it. */
  get pauseMs(): number {
    return this.#clock.now() - this.#grownAt
  }

  /** `isOver`: the viewer has ended. From then on half a job looks whole, and only its pages tell. */
  see(jobs: ListedJob[], isOver = false) {
    const listed = this.job.find(jobs)
    this.measure(listed.length ? listed : jobs.filter((job) => this.mayBeOwn(job)))
    if (!listed.length) {
      this.isWhole ||= this.wasNearlyWhole()
      return
    }
    const pages = sumOf(listed, 'TotalPages')
    this.#isInterrupted = false
    if (!isOver) this.isWhole = !listed.some(isSpooling)
    else if (pages >= this.pageCount) this.isWhole = true
    this.#newPages = pages - this.#pages
    // Somebody takes it away, however much there is of it.
    this.#pages = listed.some(isDeleting) ? 0 : pages
  }

  /** The print service does not answer: what it has not got whole by now, it forgets when it starts anew. */
  interrupt() {
    this.#isInterrupted = true
  }

  /** With some drivers Windows counts no pages, or calls all of it one. Then there is only the size to go by. */
  private measure(jobs: ListedJob[]) {
    const size = sumOf(jobs, 'Size') + sumOf(jobs, 'TotalPages')
    if (size > this.#size) this.#grownAt = this.#clock.now()
    this.#size = size
  }

  /** Its driver may have another name for it. */
  private mayBeOwn(job: ListedJob) {
    return isSpooling(job) && !this.job.isOlder(job)
  }

  /**
   * A fast printer takes a job away with its last pages, before anybody sees it whole. One that went while
   * many of them were missing was deleted, by the shopkeeper or by the viewer.
   */
  private wasNearlyWhole() {
    if (this.#isInterrupted) return false
    const missing = this.pageCount - this.#pages
    // What comes between two looks, and what was not listed yet at the last one.
    return missing <= this.#pages && missing <= 2 * Math.max(1, this.#newPages)
  }
}

const sumOf = (jobs: ListedJob[], field: 'TotalPages' | 'Size') =>
  jobs.reduce((sum, job) => sum + Number(job[field] ?? 0), 0)
