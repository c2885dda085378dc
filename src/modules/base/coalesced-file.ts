import path from 'node:path'
import { writeStateFile, writeStateFileSync } from '../../shared/state-file'

/** Changes that come within this time of the first one share its write. */
const WINDOW_MS = 20
/** How long after a failed write the next try comes; the last pause stays. */
const RETRY_PAUSES = [1000, 5000, 30_000, 5 * 60_000]

interface Waiter {
  resolve: () => void
  reject: (error: unknown) => void
}

/**
 * A state file that follows memory: one whole write for all changes of a short while, one at a time. What
 * could not be written is tried again until it is on disk.
 */
export class CoalescedFile {
  private waiters: Waiter[] = []
  /** wait for success only */
  private patient: (() => void)[] = []
  private changed = false
  private writing: Promise<void> | undefined
  private window: NodeJS.Timeout | undefined
  private retry: NodeJS.Timeout | undefined
  private retries = 0
  private isEnded = false

  /** `text` gives the content of the moment; a file without a path can never be written. */
  constructor(
    readonly path: string | null,
    private readonly text: () => string,
  ) {}

  /** Memory holds something that the disk may not have. */
  get isUnsaved() {
    return this.changed || this.writing !== undefined
  }

  /** Completes when the write that carries the change has, and fails with its error. */
  save(): Promise<void> {
    const saved = new Promise<void>((resolve, reject) => this.waiters.push({ resolve, reject }))
    this.noteChange()
    return saved
  }

  /** Tries at once, and completes when a write has succeeded, however many it takes. */
  written(): Promise<void> {
    const written = new Promise<void>((resolve) => this.patient.push(resolve))
    this.noteChange()
    return written
  }

  /** The same for a change whose write nobody waits for. */
  noteChange() {
    this.changed = true
    this.retries = 0
    this.openWindow()
  }

  /** Ends the write that is under way and tries once what is unsaved after it. Never fails. */
  async flush(): Promise<void> {
    await this.writing
    if (this.changed) this.startWrite()
    await this.writing
  }

  /**
   * Writes what is unsaved before it returns, for the moment before the system ends the program. Should
   * the program live on, the file is written once more in the ordinary way. Never fails.
   */
  saveAtOnce() {
    if (!this.path || !this.isUnsaved) return
    try {
      this.writeAtOnce(this.path)
    } catch (error) {
      this.tell(error)
    }
    this.noteChange()
  }

  /** Writes what is unsaved before it returns, and never again: another writer takes the file over. */
  end() {
    this.saveAtOnce()
    clearTimeout(this.window)
    clearTimeout(this.retry)
    this.isEnded = true
  }

  protected async write(path: string, text = this.text()): Promise<void> {
    await writeStateFile(path, text)
  }

  protected writeAtOnce(path: string, text = this.text()) {
    writeStateFileSync(path, text, { overtakes: true })
  }

  private openWindow() {
    clearTimeout(this.retry)
    this.window ??= setTimeout(() => {
      this.window = undefined
      this.startWrite()
    }, WINDOW_MS).unref()
  }

  /** The end of a write that is under way sees to later changes. */
  private startWrite() {
    if (this.isEnded) return
    this.writing ??= this.writeChanges()
  }

  private async writeChanges() {
    clearTimeout(this.window)
    clearTimeout(this.retry)
    this.window = undefined
    this.changed = false
    const waiters = this.waiters.splice(0)
    const patient = this.patient.splice(0)
    const error = await this.tryToWrite()
    this.writing = undefined
    if (error) this.patient.push(...patient)
    else for (const resolve of patient) resolve()
    for (const waiter of waiters) {
      if (error) waiter.reject(error)
      else waiter.resolve()
    }
    if (this.changed) this.openWindow()
    else if (error) this.tryLater()
  }

  private tryLater() {
    this.changed = true
    if (!this.path) return
    const pause = RETRY_PAUSES[this.retries] ?? RETRY_PAUSES.at(-1)
    this.retries++
    this.retry = setTimeout(() => this.startWrite(), pause).unref()
  }

  private async tryToWrite(): Promise<Error | undefined> {
    try {
      if (!this.path) throw new Error('there is no data folder to write to')
      await this.write(this.path)
      return undefined
    } catch (error) {
      this.tell(error)
      return error as Error
    }
  }

  private tell(error: unknown) {
    const name = this.path && path.basename(this.path)
    console.error(`[StateFile] ${name ?? 'A state file'} was not written:`, error)
  }
}
