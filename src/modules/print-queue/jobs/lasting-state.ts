/** A state of the printer that needs somebody when it lasts. */
export class LastingState {
  /** the first look that has found it, when all since then did */
  private since: number | undefined
  /** Then another look tells whether it lasts: as `performance.now()` gives it. */
  private decidedAt = Number.POSITIVE_INFINITY

  constructor(private readonly patienceMs: number) {}

  get isUndecided() {
    return performance.now() >= this.decidedAt
  }

  /** What a look has found. Gives since when it is so, once that is too long. */
  hear(isSo: boolean, at: number): number | undefined {
    if (this.isUndecided) this.decidedAt = Number.POSITIVE_INFINITY
    if (!isSo) this.since = undefined
    else if (this.since === undefined) {
      this.since = at
      this.decidedAt = performance.now() + this.patienceMs
    }
    return this.since !== undefined && at - this.since >= this.patienceMs ? this.since : undefined
  }

  end() {
    this.since = undefined
  }
}
