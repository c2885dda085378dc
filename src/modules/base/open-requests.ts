interface OpenRequest {
  resolve(value: unknown): void
  reject(error: Error): void
  timer: NodeJS.Timeout
}

/** What another process was asked and has yet to answer, by the numbers of the requests. */
export class OpenRequests extends Map<number, OpenRequest> {
  /** Gives the answer. `onTimeOut` has to see to a request that waits for longer. */
  open<Answer>(id: number, limitMs: number, onTimeOut: () => void): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(onTimeOut, limitMs).unref()
      this.set(id, { resolve: resolve as (value: unknown) => void, reject, timer })
    })
  }

  /** Undefined: nobody waits for its answer any more. */
  take(id: number): OpenRequest | undefined {
    const request = this.get(id)
    clearTimeout(request?.timer)
    this.delete(id)
    return request
  }

  rejectAll(error: Error) {
    for (const id of [...this.keys()]) this.take(id)?.reject(error)
  }
}
