/**
 * A first-come lock for cycles that read, wait and write. It knows no owner: a holder that asks for
 * it again waits for itself.
 */
export class AsyncMutex {
  private readonly _queue: (() => void)[] = []
  private _locked = false
  private readonly _timeoutMs: number

  constructor(timeoutMs = 30_000) {
    this._timeoutMs = timeoutMs
  }

  /** Gives the function that releases this hold; call it on every way out. Only the wait is limited. */
  async acquire(timeoutMs = this._timeoutMs): Promise<() => void> {
    if (this._locked) await this._waitForTurn(timeoutMs)
    else this._locked = true
    let released = false
    return () => {
      if (released) return
      released = true
      this._advanceLock()
    }
  }

  private _waitForTurn(timeoutMs: number) {
    return new Promise<void>((resolve, reject) => {
      const takeTurn = () => {
        clearTimeout(timer)
        resolve()
      }
      const timer = setTimeout(() => {
        this._queue.splice(this._queue.indexOf(takeTurn), 1)
        reject(new Error(`获取互斥锁超时（${timeoutMs}ms）`))
      }, timeoutMs)
      this._queue.push(takeTurn)
    })
  }

  /** Hands the lock straight on, so that nobody who comes later can slip in between. */
  private _advanceLock() {
    const next = this._queue.shift()
    if (next) next()
    else this._locked = false
  }
}
