interface Wait<T> {
  what: string
  matches: (entry: T) => boolean
  resolve: (entry: T) => void
  reject: (reason: Error) => void
}

/**
 * What happened so far, and a way to wait for more. An entry answers one wait only, whether it came
 * before or after it: waiting twice for the same address gives its first and its second call.
 */
export class Happenings<T extends object> {
  readonly all: T[] = []
  /** those that answered no wait yet */
  readonly #untaken = new Set<T>()
  #waits: Wait<T>[] = []

  add(entry: T) {
    this.all.push(entry)
    const wait = this.#waits.find(({ matches }) => matches(entry))
    if (!wait) {
      this.#untaken.add(entry)
      return
    }
    this.#waits = this.#waits.filter((other) => other !== wait)
    wait.resolve(entry)
  }

  next(what: string, matches: (entry: T) => boolean): Promise<T> {
    for (const past of this.#untaken) {
      if (!matches(past)) continue
      this.#untaken.delete(past)
      return Promise.resolve(past)
    }
    const coming = new Promise<T>((resolve, reject) => {
      this.#waits.push({ what, matches, resolve, reject })
    })
    // A test that failed elsewhere no longer awaits this: its end must not become a second failure.
    coming.catch(() => {})
    return coming
  }

  close() {
    for (const { what, reject } of this.#waits)
      reject(new Error(`the cloud stopped before ${what}`))
    this.#waits = []
  }
}
