/*
 * Speaks the browser's debugging protocol over a pair of streams. Each command gets a number and a
 * promise that waits in a map until the reply with that number arrives; messages without a number
 * are events and go to the listener of their session. When a page detaches or the browser ends,
 * the commands still waiting are rejected, so that their callers do not hang.
 */
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from '../../node_modules/playwright-core/types/protocol'

export type { Protocol }

type Method = keyof Protocol.CommandParameters

export type Send = <M extends Method>(
  method: M,
  params?: Protocol.CommandParameters[M],
) => Promise<Protocol.CommandReturnValues[M]>

/**
 * A union with one member for each event, so that checking the method also narrows the params.
 */
export type BrowserEvent = {
  [E in keyof Protocol.Events]: { method: E; params: Protocol.Events[E] }
}[keyof Protocol.Events]

type Listener = (event: BrowserEvent) => void

interface Message {
  id?: number
  sessionId?: string
  result?: unknown
  error?: { message: string }
}

interface Waiting {
  sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Commands to the browser and events from it, as JSON texts that each end with a zero byte. */
export class BrowserPipe {
  #lastId = 0
  #waiting = new Map<number, Waiting>()
  #listeners = new Map<string, Listener>()
  /**
   * The pieces of a message whose closing zero byte has not come yet.
   */
  #rest: Buffer[] = []

  constructor(
    input: Readable,
    private readonly output: Writable,
  ) {
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    // The browser may be gone already when the last commands are written.
    output.on('error', () => {})
  }

  /** Hears the events of one page's session; those of the whole browser without a session. */
  listen(listener: Listener, sessionId = '') {
    // One listener for each session: a second call replaces the first.
    this.#listeners.set(sessionId, listener)
  }

  readonly send: Send = (method, params) => this.#send(method, params)

  sender(sessionId: string): Send {
    return (method, params) => this.#send(method, params, sessionId)
  }

  /** Nobody will answer any more. */
  close() {
    this.#giveUp(() => true, 'the browser has ended')
  }

  #giveUp(isMeant: (waiting: Waiting) => boolean, reason: string) {
    for (const [id, waiting] of this.#waiting) {
      if (!isMeant(waiting)) continue
      // A Map allows deleting the current entry while it is walked.
      this.#waiting.delete(id)
      waiting.reject(new Error(reason))
    }
  }

  #send<M extends Method>(method: M, params: unknown = {}, sessionId?: string) {
    const id = ++this.#lastId
    return new Promise<Protocol.CommandReturnValues[M]>((resolve, reject) => {
      // Registered before the write, so that a reply always finds its entry.
      this.#waiting.set(id, { sessionId, resolve: resolve as Waiting['resolve'], reject })
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /**
   * A chunk may hold several messages or part of one. After {"id":1}, a zero byte and {"id", the
   * first is handled and the last five bytes are kept; the next chunk's text is joined to them.
   * Bytes are joined before decoding, so a character split between chunks survives.
   */
  #read(chunk: Buffer) {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#rest, chunk.subarray(start, end)]).toString()
      this.#rest = []
      start = end + 1
      this.#handle(JSON.parse(text))
    }
    if (start < chunk.length) this.#rest.push(chunk.subarray(start))
  }

  #handle(message: Message & BrowserEvent) {
    // The listener goes first, so the detached session hears nothing more; the event itself still
    // goes on to the listener of the session that reported it.
    if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params
      this.#listeners.delete(sessionId)
      this.#giveUp((waiting) => waiting.sessionId === sessionId, 'the page has closed')
    }
    // Numbers start at 1, so a missing one is the only falsy case among replies to commands sent
    // here.
    if (!message.id) {
      this.#listeners.get(message.sessionId ?? '')?.(message)
      return
    }
    // A reply to a command already given up finds no entry and is dropped.
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) waiting?.reject(new Error(message.error.message))
    else waiting?.resolve(message.result)
  }
}
