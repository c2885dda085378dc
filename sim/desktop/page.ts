import { browser, onScreen, openAppWindow } from './browser'
import type { BrowserEvent, BrowserPipe, Protocol, Send } from './browser-pipe'
import { followDownloads } from './download-by-page'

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
  /** changes the size of what the page shows */
  resize(size: Size): Promise<unknown>
  close(): void
}

interface Size {
  width: number
  height: number
}

const listeners = new Map<string, PageListener>()

export async function openPage(options: PageOptions, listener: PageListener): Promise<Page> {
  const pipe = await browser()
  pipe.listen(dispatch)
  const targetId = await createPage(pipe, options)
  listeners.set(targetId, listener)
  const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
  let isClosing = false
  const close = () => {
    isClosing = true
    void pipe.send('Target.closeTarget', { targetId }).catch(() => {})
  }
  pipe.listen((event) => {
    // The browser forgets that it was to close a page which changes its document just then.
    if (isClosing && event.method === 'Page.frameNavigated') close()
    listener.event(event)
  }, sessionId)
  const send = pipe.sender(sessionId)
  return {
    targetId,
    send,
    async resize({ width, height }) {
      const metrics = { width, height, deviceScaleFactor: 1, mobile: false }
      if (!onScreen) return send('Emulation.setDeviceMetricsOverride', metrics)
      const frame = { expression: 'Math.max(0, outerHeight - innerHeight)' }
      const { result } = await send('Runtime.evaluate', frame)
      return setBounds(pipe, targetId, { width, height: height + result.value })
    },
    close,
  }
}

async function createPage(pipe: BrowserPipe, options: PageOptions): Promise<string> {
  // A partition of its own has no windows without tabs.
  if (onScreen && !options.browserContextId) return createOnScreen(pipe, options)
  const blank = { url: 'about:blank', newWindow: true }
  // Without a screen there are no places: what lies beside the first window may never be drawn.
  const place = onScreen ? {} : { left: undefined, top: undefined }
  const { targetId } = await pipe.send('Target.createTarget', { ...options, ...place, ...blank })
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
  arrivals.delete(address)
  await setBounds(pipe, targetId, bounds)
  return targetId
}

async function setBounds(pipe: BrowserPipe, targetId: string, bounds: Protocol.Browser.Bounds) {
  const { windowId } = await pipe.send('Browser.getWindowForTarget', { targetId })
  await pipe.send('Browser.setWindowBounds', { windowId, bounds })
}

/** Events of the whole browser that concern one page. */
function dispatch(event: BrowserEvent) {
  followDownloads(event)
  const { method, params } = event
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
