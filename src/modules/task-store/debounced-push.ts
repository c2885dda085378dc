const DEBOUNCE_MS = 150

/** Sends a state to the page at once, or within 150 ms when it was sent only just now. */
export class DebouncedPush {
  private lastSent = 0
  private pending = false

  /** `send` tells whether anybody was there to receive the state. */
  constructor(private readonly send: () => boolean) {}

  request() {
    if (Date.now() - this.lastSent >= DEBOUNCE_MS) return this.sendNow()
    this.pending = true
    setTimeout(() => {
      if (this.pending) this.sendNow()
    }, DEBOUNCE_MS).unref()
  }

  private sendNow() {
    this.pending = false
    if (this.send()) this.lastSent = Date.now()
  }
}
