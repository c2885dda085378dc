import { browser } from './browser'
import type { BrowserEvent, Protocol, Send } from './browser-pipe'

export interface PageOptions {
  width: number
  height: number
  url?: string
  /** a separate store of cookies and page data */
  browserContextId?: string
}

export interface PageListener {
  event(event: BrowserEvent): void
  crashed?(details: Protocol.Target.targetCrashedPayload): void
  closed?(): void
  /** the page has opened another one */
  opened?(targetId: string): void
}

/** One page of the browser. */
export interface Page {
  targetId: string
  send: Send
  close(): void
}

const listeners = new Map<string, PageListener>()

export async function openPage(options: PageOptions, listener: PageListener): Promise<Page> {
  const pipe = await browser()
  pipe.listen(dispatch)
  const { url = 'about:blank', ...place } = options
  const { targetId } = await pipe.send('Target.createTarget', { ...place, url, newWindow: true })
  listeners.set(targetId, listener)
  const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
  pipe.listen((event) => listener.event(event), sessionId)
  return {
    targetId,
    send: pipe.sender(sessionId),
    close: () => void pipe.send('Target.closeTarget', { targetId }).catch(() => {}),
  }
}

/** Events of the whole browser that concern one page. */
function dispatch({ method, params }: BrowserEvent) {
  if (method === 'Target.targetCrashed') listeners.get(params.targetId)?.crashed?.(params)
  if (method === 'Target.targetDestroyed') {
    listeners.get(params.targetId)?.closed?.()
    listeners.delete(params.targetId)
  }
  if (method === 'Target.targetCreated' && params.targetInfo.openerId) {
    listeners.get(params.targetInfo.openerId)?.opened?.(params.targetInfo.targetId)
  }
}
