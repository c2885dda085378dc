/** Whoever asks it does so more often, unless a question to Windows hangs. */
const LONGEST_STEP_MS = 20_000

/** Stands still while the PC sleeps: nothing has come out meanwhile, and nobody has waited for it. */
export class WakingClock {
  private asleepMs = 0
  private askedAt = performance.now()

  now(): number {
    const now = performance.now()
    this.asleepMs += Math.max(0, now - this.askedAt - LONGEST_STEP_MS)
    this.askedAt = now
    return this.at(now)
  }

  /** A moment since it was last asked, as `performance.now()` gave it. */
  at(moment: number): number {
    return moment - this.asleepMs
  }
}
