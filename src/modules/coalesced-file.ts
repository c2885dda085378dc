import path from 'node:path'
import { writeStateFile } from './state-file'

/** Changes that come within this time of the first one share its write. */
const WINDOW_MS = 20

interface Waiter {
  resolve: () => void
  reject: (error: unknown) => void
}

interface Options {
  /** a failed write is tried again by itself, for content that nobody waits for */
  retries?: boolean
}

/** A state file that follows memory: one whole write for all changes of a short while, one at a time. */
export class CoalescedFile {
  private waiters: Waiter[] = []
  private changed = false
  private timer: NodeJS.Timeout | undefined
  private writing = false

  /** `text` gives the content of the moment; a file without a path can never be written. */
  constructor(
    readonly path: string | null,
    private readonly text: () => string,
    private readonly options: Options = {},
  ) {}

  get isWriting() {
    return this.writing
  }

  /** Memory holds something that the disk may not have. */
  get isUnsaved() {
    return this.changed || this.writing
  }

  /** Completes when the write that carries the change has, and fails with its error. */
  save(): Promise<void> {
    const saved = new Promise<void>((resolve, reject) => this.waiters.push({ resolve, reject }))
    this.noteChange()
    return saved
  }

  /** The same for a change whose write nobody waits for. */
  noteChange() {
    this.changed = true
    this.openWindow()
  }

  /** Writes what is unsaved, unless a write is under way; that one sees to later changes itself. */
  async flush(): Promise<void> {
    if (this.writing || !this.changed) return
    this.writing = true
    this.changed = false
    const waiters = this.waiters.splice(0)
    const error = await this.tryToWrite()
    for (const waiter of waiters) {
      if (error) waiter.reject(error)
      else waiter.resolve()
    }
    this.writing = false
    if (this.changed || (error && this.options.retries)) this.openWindow()
    // What was not written stays a change, for the next write to carry.
    if (error) this.changed = true
  }

  cancelWindow() {
    clearTimeout(this.timer)
    this.timer = undefined
  }

  protected async write(path: string): Promise<void> {
    await writeStateFile(path, this.text())
  }

  private openWindow() {
    this.timer ??= setTimeout(() => {
      this.timer = undefined
      void this.flush()
    }, WINDOW_MS).unref()
  }

  private async tryToWrite(): Promise<Error | undefined> {
    try {
      if (!this.path) throw new Error('there is no data folder to write to')
      await this.write(this.path)
      return undefined
    } catch (error) {
      const name = this.path && path.basename(this.path)
      console.error(`[StateFile] ${name ?? 'A state file'} was not written:`, error)
      return error as Error
    }
  }
}
