import path from 'node:path'
import type { HandOver } from './hand-over'
import type { JobArrivals, ListedJob } from './types'

/** Bits of a job's status, as the spooler's own list gives them. */
export const JOB_STATUS = { DELETING: 0x4, SPOOLING: 0x8, PRINTED: 0x80, SENT: 0x1000 } as const

const hasStatus = (job: ListedJob, status: keyof typeof JOB_STATUS) =>
  (Number(job.Status) & JOB_STATUS[status]) !== 0

/** The program that prints it still hands pages over. */
export const isSpooling = (job: ListedJob) => hasStatus(job, 'SPOOLING')
/**
 * Windows has still pages to send: it is neither being deleted, nor printed and kept in the list. What the
 * printer has whole cannot be taken back, however long it stands in the list.
 */
export const isPending = (job: ListedJob) =>
  !hasStatus(job, 'DELETING') && !hasStatus(job, 'PRINTED') && !hasStatus(job, 'SENT')

/** The id of a listed job, whatever the list calls it. */
export function jobIdOf({ Id, id, JobId, jobId }: ListedJob): number | undefined {
  const value = Id ?? id ?? JobId ?? jobId ?? ''
  return value === '' ? undefined : Number(value)
}

/**
 * A document on its way to a printer. As a set it holds the ids of the jobs that the printer had before;
 * among later ones it knows its own. Without a document all later ones count.
 */
export class SubmittedJob extends Set<number> {
  /** under which it was seen in the printer's queue */
  readonly ids = new Set<number>()
  /**
   * The document was handed over and no other has followed yet: what the printer got meanwhile is taken for
   * it. A driver may have renamed its job, and a fast printer be through with it before anybody looks.
   */
  isLatest = false
  /** tells the next start of the program of it */
  handOver?: HandOver
  readonly #others = new Set<number>()
  #hasCome = false

  /** Without `before`, which nobody could list, only a job of its name is taken for it. */
  constructor(
    private readonly before: Iterable<number> | null,
    private readonly document = '',
    private readonly arrivals?: JobArrivals,
  ) {
    super(before)
  }

  /** The printer has got it, and may have printed it by now. */
  get hasEntered(): boolean {
    this.#hasCome ||= this.isLatest && this.arrivals?.hasCome() === true
    return this.#hasCome || this.ids.size > 0
  }

  /** Its entries among the printer's jobs. */
  find(jobs: ListedJob[]): ListedJob[] {
    const later = jobs.flatMap((job) => {
      const id = jobIdOf(job)
      return id === undefined || this.has(id) ? [] : [{ job, id }]
    })
    // Once it is known, another job of its name is another print of the same file.
    if (!this.document || !this.ids.size) {
      for (const { job, id } of later) (this.#isNamedIn(job) ? this.ids : this.#others).add(id)
    }
    if (this.isLatest && this.before && !this.ids.size)
      for (const id of this.#others) this.ids.add(id)
    return later.flatMap(({ job, id }) => (this.ids.has(id) ? [job] : []))
  }

  /** The viewer calls a job by the path of its file. */
  #isNamedIn({ Document }: ListedJob) {
    if (!this.document || Document === undefined) return true
    return path.win32.basename(String(Document)) === path.win32.basename(this.document)
  }
}
