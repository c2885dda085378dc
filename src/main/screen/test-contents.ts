import { EventEmitter } from 'node:events'
import { session, type WebContents } from 'electron'
import { vi } from 'vitest'

type OpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

/** A page that can be kept in its place, for tests. */
export class TestContents extends EventEmitter {
  readonly session = session.defaultSession
  #open: OpenHandler | undefined

  get asContents() {
    return this as unknown as WebContents
  }
  setWindowOpenHandler(handler: OpenHandler) {
    this.#open = handler
  }
  openWindow = (url: string) => this.#open?.({ url } as Parameters<OpenHandler>[0])

  /** Whether the page, or a frame in it, gets there. */
  leadsTo(url: string, { event = 'will-navigate', isMainFrame = true } = {}): boolean {
    const preventDefault = vi.fn()
    this.emit(event, { url, isMainFrame, preventDefault })
    return !preventDefault.mock.calls.length
  }
}
