import type { EventEmitter } from 'node:events'
import type { OnHeadersReceivedListenerDetails } from 'electron'
import { fromBrowser } from './archive-urls'
import type { BrowserEvent, Protocol } from './browser-pipe'
import { withoutTls } from './hosts'
import { note } from './log'
import type { Page } from './page'
import type { Session } from './session'
import { prevented } from './stand-in'

type Paused = Protocol.Fetch.requestPausedPayload

/**
 * The program's say in what a page loads: the header hook and the navigations that the page starts.
 * Only documents pass here, and what goes over TLS; no other request is held up.
 */
export class PageRequests {
  constructor(
    private readonly contents: EventEmitter,
    private readonly page: Promise<Page>,
    private readonly session: Session,
    /** whether the program itself is loading a page, which nobody is asked about */
    private readonly programNavigates: () => boolean,
  ) {
    contents.on('newListener', (name) => {
      if (name === 'will-navigate' || name === 'will-redirect') void this.update(true)
    })
  }

  /** The commands that make the browser ask. */
  async update(asksNavigation = this.#isAsked('will-navigate') || this.#isAsked('will-redirect')) {
    const patterns: Protocol.Fetch.RequestPattern[] = [{ urlPattern: 'https://*' }]
    if (asksNavigation) patterns.push({ resourceType: 'Document', requestStage: 'Request' })
    // A page from a file has no headers on the real platform.
    if (this.session.headerHook) {
      patterns.push({ urlPattern: 'http*', resourceType: 'Document', requestStage: 'Response' })
    }
    await this.page.then(({ send }) => send('Fetch.enable', { patterns })).catch(() => {})
  }

  #isAsked = (event: string) => this.contents.listenerCount(event) > 0

  handle({ method, params }: BrowserEvent) {
    if (method !== 'Fetch.requestPaused') return
    const isResponse = params.responseStatusCode !== undefined || params.responseErrorReason
    const answered = isResponse ? this.#answerResponse(params) : this.#answerRequest(params)
    answered.catch(() => {}) // the page was closed meanwhile
  }

  async #answerRequest(paused: Paused) {
    const { requestId, request, frameId, redirectedRequestId, resourceType } = paused
    const { send, targetId } = await this.page
    const isMainFrame = frameId === targetId
    const url = fromBrowser(request.url)
    const isRefused = (event: string) =>
      prevented(this.contents, event, { url, isMainFrame, isSameDocument: false }, url)
    let refused = false
    if (resourceType === 'Document') {
      // A redirect is asked about in every frame, and whoever began the navigation.
      if (redirectedRequestId) refused = isRefused('will-redirect')
      else if (isMainFrame && !this.programNavigates()) refused = isRefused('will-navigate')
    }
    if (refused) {
      note('navigation-refused', { url })
      await send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else await send('Fetch.continueRequest', { requestId, url: withoutTls(request.url) })
  }

  /** Changed headers only take effect when the whole response is given anew. */
  async #answerResponse(paused: Paused) {
    const { requestId, responseStatusCode: status = 0, frameId } = paused
    const { send, targetId } = await this.page
    const hook = this.session.headerHook
    if (!hook || status === 0 || (status >= 300 && status < 400)) {
      await send('Fetch.continueRequest', { requestId })
      return
    }
    const responseHeaders: Record<string, string[]> = {}
    for (const { name, value } of paused.responseHeaders ?? []) {
      responseHeaders[name] = [...(responseHeaders[name] ?? []), value]
    }
    const details: Partial<OnHeadersReceivedListenerDetails> = {
      url: paused.request.url,
      method: paused.request.method,
      resourceType: frameId === targetId ? 'mainFrame' : 'subFrame',
      statusCode: status,
      responseHeaders,
    }
    const changed = await new Promise<Parameters<Parameters<typeof hook>[1]>[0]>((resolve) => {
      hook(details as OnHeadersReceivedListenerDetails, resolve)
    })
    if (changed.cancel) {
      await send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
      return
    }
    const { body, base64Encoded } = await send('Fetch.getResponseBody', { requestId })
    const headers = Object.entries(changed.responseHeaders ?? responseHeaders)
    await send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
      responseHeaders: headers.flatMap(([name, values]) =>
        [values].flat().map((value) => ({ name, value })),
      ),
    })
  }
}
