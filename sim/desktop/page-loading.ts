import type { EventEmitter } from 'node:events'
import { fromBrowser, toBrowser } from './archive-urls'
import type { BrowserEvent } from './browser-pipe'
import { fault } from './faults'
import { type LoadFailure, loadFailure, loadFailureOf } from './net-errors'
import type { Page } from './page'

const ABORTED = -3

interface Pending {
  url: string
  loaderId?: string
  resolve(): void
  reject(error: Error): void
}

/** Follows one page through its loads and tells them as the platform's events. */
export class PageLoading {
  url = ''
  /** the address of the document that is there, whatever is on its way */
  shown = ''
  #document = ''
  #mainFrame = ''
  /** what each frame is being led to */
  readonly #navigations = new Map<string, { loaderId: string; url: string }>()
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
    if (this.#pending) this.#fail(this.#pending, loadFailureOf(ABORTED))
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
      this.#fail(pending, loadFailureOf(ABORTED))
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
    this.#tellFailure(pending.url, failure)
    pending.reject(asError(pending.url, failure))
  }

  /** In the place of a page that could not be loaded the platform loads one that says so. */
  #tellFailure(url: string, { code, description }: LoadFailure, isMainFrame = true) {
    this.events.emit('did-fail-load', {}, code, description, url, isMainFrame, 0, 0)
    if (!isMainFrame) return
    if (code !== ABORTED) this.events.emit('did-finish-load', {})
    this.events.emit('did-stop-loading')
  }

  /** The window has closed: nobody hears of the load any more, except who waits for it. */
  abandon() {
    this.#pending?.reject(asError(this.url, loadFailureOf(-2)))
    this.#pending = undefined
  }

  /** A link or script led a frame to what cannot be loaded; the program's own loads have their answer. */
  async #documentFailed(requestId: string, errorText: string) {
    const failure = loadFailure(errorText)
    const navigations = [...this.#navigations]
    const [frameId, { url = '' } = {}] =
      navigations.find(([, { loaderId }]) => loaderId === requestId) ?? []
    const isMainFrame = frameId === (await this.page).targetId
    if (!frameId || failure.code === ABORTED || (isMainFrame && this.#pending)) return
    this.#tellFailure(fromBrowser(url), failure, isMainFrame)
  }

  handle({ method, params }: BrowserEvent) {
    if (method === 'Page.frameStartedNavigating') {
      this.#navigations.set(params.frameId, { loaderId: params.loaderId, url: params.url })
    }
    if (method === 'Network.loadingFailed' && params.type === 'Document') {
      void this.#documentFailed(params.requestId, params.errorText)
    }
    if (method === 'Page.frameNavigated' && !params.frame.parentId) {
      const { id, url, urlFragment = '', loaderId, unreachableUrl } = params.frame
      this.#mainFrame = id
      this.#document = unreachableUrl ? '' : loaderId
      if (unreachableUrl) return
      this.url = fromBrowser(url + urlFragment)
      this.shown = this.url
      this.events.emit('did-navigate', {}, this.url, 200, 'OK')
    }
    if (method === 'Page.navigatedWithinDocument' && params.frameId === this.#mainFrame) {
      this.url = fromBrowser(params.url)
      this.shown = this.url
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
