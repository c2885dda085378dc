import type { EventEmitter } from 'node:events'
import { fromBrowser, toBrowser } from './archive-urls'
import type { BrowserEvent } from './browser-pipe'
import { fault } from './faults'
import { type LoadFailure, loadFailure, loadFailureOf } from './net-errors'
import type { Page } from './page'

interface Pending {
  url: string
  loaderId?: string
  resolve(): void
  reject(error: Error): void
}

/** Follows one page through its loads and tells them as the platform's events. */
export class PageLoading {
  url = ''
  #document = ''
  #pending: Pending | undefined

  constructor(
    private readonly events: EventEmitter,
    private readonly page: Promise<Page>,
    private readonly onPainted: () => void,
  ) {}

  get isLoading() {
    return this.#pending !== undefined
  }

  /** The program has asked for a page whose answer has not come yet. */
  get isNavigating() {
    return this.#pending !== undefined && !this.#pending.loaderId
  }

  load(url: string): Promise<void> {
    if (this.#pending) this.#fail(this.#pending, loadFailureOf(-3))
    const loaded = new Promise<void>((resolve, reject) => {
      this.#pending = { url, resolve, reject }
    })
    this.url = url
    this.events.emit('did-start-loading')
    void this.#navigate(this.#pending as unknown as Pending)
    // Most callers follow the events instead of the promise.
    loaded.catch(() => {})
    return loaded
  }

  async #navigate(pending: Pending) {
    try {
      const { send } = await this.page
      const broken = fault('loadFailure')
      if (broken) return this.#fail(pending, loadFailureOf(broken))
      const answer = await send('Page.navigate', { url: toBrowser(pending.url) })
      if (answer.errorText) this.#fail(pending, loadFailure(answer.errorText))
      else if (!answer.loaderId) this.#finish(pending)
      else pending.loaderId = answer.loaderId
    } catch {
      // The window was closed meanwhile.
      this.#fail(pending, loadFailureOf(-3))
    }
  }

  #finish(pending?: Pending) {
    this.events.emit('did-finish-load', {})
    if (pending && this.#pending === pending) this.#pending = undefined
    this.events.emit('did-stop-loading')
    pending?.resolve()
  }

  #fail(pending: Pending, failure: LoadFailure) {
    if (this.#pending !== pending) return
    this.#pending = undefined
    const { code, description } = failure
    this.events.emit('did-fail-load', {}, code, description, pending.url, true, 0, 0)
    this.events.emit('did-stop-loading')
    pending.reject(asError(pending.url, failure))
  }

  /** The window has closed: nobody hears of the load any more, except who waits for it. */
  abandon() {
    this.#pending?.reject(asError(this.url, loadFailureOf(-2)))
    this.#pending = undefined
  }

  handle({ method, params }: BrowserEvent) {
    if (method === 'Page.frameNavigated' && !params.frame.parentId) {
      const { url, urlFragment = '', loaderId, unreachableUrl } = params.frame
      this.#document = unreachableUrl ? '' : loaderId
      if (unreachableUrl) {
        // A load that the program asked for is answered with its own error.
        if (!this.#pending) {
          this.events.emit('did-fail-load', {}, -2, 'ERR_FAILED', unreachableUrl, true, 0, 0)
        }
        return
      }
      this.url = fromBrowser(url + urlFragment)
      this.events.emit('did-navigate', {}, this.url, 200, 'OK')
    }
    if (method === 'Page.navigatedWithinDocument') {
      this.url = fromBrowser(params.url)
      this.events.emit('did-navigate-in-page', {}, this.url, true, 0, 0)
    }
    if (method === 'Page.lifecycleEvent' && params.loaderId === this.#document) {
      if (params.name === 'DOMContentLoaded') this.events.emit('dom-ready', {})
      if (params.name === 'load') this.#finish(this.#pending)
      if (params.name === 'firstPaint') this.onPainted()
    }
  }
}

function asError(url: string, { code, description }: LoadFailure) {
  const error = new Error(`${description} (${code}) loading '${url}'`)
  return Object.assign(error, { code: description, errno: code, url })
}
