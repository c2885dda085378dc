import type { LoadedFile } from './loaded-file'

const PAUSE_MS = 500
/** After this time a file that nobody can read is set aside. */
const GIVE_UP_AFTER_MS = 5 * 60_000
/** Setting aside holds up the program for a moment. */
const PAUSE_AFTER_GIVING_UP_MS = 30_000

/** Tries the files on that another program held when the store started. */
export class HeldStart {
  private readonly since = Date.now()
  /** every file is read or set aside */
  readonly over: Promise<void>

  constructor(private readonly files: LoadedFile[]) {
    this.over = new Promise((resolve) => this.tryOn(resolve))
  }

  private tryOn(resolve: () => void) {
    const givesUp = Date.now() - this.since >= GIVE_UP_AFTER_MS
    for (const file of this.files) {
      if (file.isUnread) file.loadAtOnce()
      if (file.isUnread && givesUp) file.giveUp()
    }
    if (!this.files.some((file) => file.isUnread)) return resolve()
    const pause = givesUp ? PAUSE_AFTER_GIVING_UP_MS : PAUSE_MS
    setTimeout(() => this.tryOn(resolve), pause).unref()
  }
}
