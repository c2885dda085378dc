const MINUTE = 60_000
/** By how often an order has failed in a row; the last pause stays. */
const PAUSES = [1, 5, 15, 30].map((minutes) => minutes * MINUTE)

/** Sees to it that orders whose intake failed are asked for again, as long as they go on failing. */
export class FailedIntakes {
  private readonly failures = new Map<string, number>()
  private timer: NodeJS.Timeout | undefined
  private dueAt = Infinity

  constructor(private readonly askAgain: () => void) {}

  noteFailure(order: string) {
    const failures = this.failures.get(order) ?? 0
    this.failures.set(order, failures + 1)
    const pause = PAUSES[Math.min(failures, PAUSES.length - 1)] ?? MINUTE
    // One question brings all of them.
    if (performance.now() + pause < this.dueAt) this.askAfter(pause)
  }

  noteSuccess(order: string) {
    this.failures.delete(order)
  }

  stop() {
    clearTimeout(this.timer)
    this.dueAt = -Infinity
  }

  private askAfter(pause: number) {
    clearTimeout(this.timer)
    this.dueAt = performance.now() + pause
    this.timer = setTimeout(() => {
      this.dueAt = Infinity
      this.askAgain()
    }, pause).unref()
  }
}
