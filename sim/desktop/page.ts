import { browser, onScreen, openAppWindow } from './browser'
import type { BrowserEvent, BrowserPipe, Protocol, Send } from './browser-pipe'

export interface PageOptions {
  width: number
  height: number
  left?: number
  top?: number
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
  const targetId = await createPage(pipe, options)
  listeners.set(targetId, listener)
  const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
  pipe.listen((event) => listener.event(event), sessionId)
  return {
    targetId,
    send: pipe.sender(sessionId),
    close: () => void pipe.send('Target.closeTarget', { targetId }).catch(() => {}),
  }
}

async function createPage(pipe: BrowserPipe, options: PageOptions): Promise<string> {
  // A partition of its own has no windows without tabs.
  if (onScreen && !options.browserContextId) return createOnScreen(pipe, options)
  const blank = { url: 'about:blank', newWindow: true }
  const { targetId } = await pipe.send('Target.createTarget', { ...options, ...blank })
  return targetId
}

/** New windows of the browser's command, known by their first address. */
const arrivals = new Map<string, (targetId: string) => void>()
let opened = 0

async function createOnScreen(pipe: BrowserPipe, bounds: PageOptions) {
  const address = `data:text/html,${++opened}`
  await pipe.send('Browser.getVersion') // it must run before a second command can ask it
  const targetId = await new Promise<string>((resolve) => {
    arrivals.set(address, resolve)
    openAppWindow(address)
  })
  const { windowId } = await pipe.send('Browser.getWindowForTarget', { targetId })
  await pipe.send('Browser.setWindowBounds', { windowId, bounds })
  return targetId
}

/** Events of the whole browser that concern one page. */
function dispatch({ method, params }: BrowserEvent) {
  if (method === 'Target.targetCrashed') listeners.get(params.targetId)?.crashed?.(params)
  if (method === 'Target.targetDestroyed') {
    listeners.get(params.targetId)?.closed?.()
    listeners.delete(params.targetId)
  }
  if (method === 'Target.targetCreated') {
    arrivals.get(params.targetInfo.url)?.(params.targetInfo.targetId)
  }
  if (method === 'Target.targetCreated' && params.targetInfo.openerId) {
    listeners.get(params.targetInfo.openerId)?.opened?.(params.targetInfo.targetId)
  }
}
