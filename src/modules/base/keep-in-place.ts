import type { IpcMainInvokeEvent, WebContents, WebPreferences } from 'electron'
import type { BridgeRequests } from '../../shared/bridge/requests'

type Channel = keyof BridgeRequests

/** What one window's page may do. */
export interface PagePlace {
  /** whether the page may show this address */
  isOwn(address: string): boolean
  /** takes an address of its own that the page wants to see in a new window */
  onNewWindow?(address: string): void
  /** takes any other address that the page wants to see; without it such a link does nothing */
  onOutside?(address: string): void
  /** what the page may ask of the main process */
  mayAsk?: 'everything' | Channel[]
  /** what it asks sooner after the last answer is refused: a page from the web could open windows without end */
  restMs?: number
}

const places = new WeakMap<WebContents, PagePlace>()
const lastAnswers = new WeakMap<PagePlace, number>()

/** How every page runs: without Node, and apart from its preload script. */
export const ISOLATED: WebPreferences = {
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
}

/**
 * Keeps a window's page at its own addresses, whoever leads it away: a link, a script or a server. It
 * opens no windows and is granted nothing but writing to the clipboard; without the refusal a link like
 * "ms-settings:" in any of its frames would start a program.
 */
export function keepInPlace(contents: WebContents, place: PagePlace = { isOwn: () => false }) {
  places.set(contents, place)
  const stay = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
    if (!event.isMainFrame || place.isOwn(event.url)) return
    event.preventDefault()
    place.onOutside?.(event.url)
  }
  contents.on('will-navigate', stay)
  contents.on('will-redirect', stay)
  contents.setWindowOpenHandler(({ url }) => {
    if (place.isOwn(url)) place.onNewWindow?.(url)
    else place.onOutside?.(url)
    return { action: 'deny' }
  })

  const isGranted = (permission: string) => permission === 'clipboard-sanitized-write'
  contents.session.setPermissionCheckHandler((_contents, permission) => isGranted(permission))
  contents.session.setPermissionRequestHandler((_contents, permission, answer) =>
    answer(isGranted(permission)),
  )
}

/** Whether a request comes from a page that may make it now, at an address of its own. */
export function mayAsk({ sender, senderFrame }: IpcMainInvokeEvent, channel: string): boolean {
  const place = places.get(sender)
  if (!place?.mayAsk || !senderFrame || !place.isOwn(senderFrame.url)) return false
  if (place.mayAsk !== 'everything' && !place.mayAsk.includes(channel as Channel)) return false
  return place.restMs === undefined || hasRested(place, place.restMs)
}

function hasRested(place: PagePlace, milliseconds: number) {
  const now = performance.now()
  if (now - (lastAnswers.get(place) ?? Number.NEGATIVE_INFINITY) < milliseconds) return false
  lastAnswers.set(place, now)
  return true
}
