/*
 * Opens one isolated window for a web page, or brings it forward if it is already open. The
 * variable below holds that window until it is closed, and `isSamePage` decides which addresses it
 * may move to.
 */
import { BrowserWindow } from 'electron'
import { ISOLATED, keepInPlace } from '../../modules/base/keep-in-place'
import { bringForward } from './bring-forward'

let announcementsWindow: BrowserWindow | null = null

/** Shows the release platform's announcements, this one page and no other, in the one window for it. */
export function openAnnouncementsWindow(address: string): { success: true } {
  // An open window is not loaded again, so the address passed in has no effect here.
  if (announcementsWindow && !announcementsWindow.isDestroyed()) bringForward(announcementsWindow)
  else announcementsWindow = createWindow(address)
  return { success: true }
}

function createWindow(address: string) {
  // Without a `persist:` prefix, Electron keeps this partition's session in memory only.
  const window = new BrowserWindow({
    width: 960,
    height: 720,
    minWidth: 760,
    minHeight: 560,
    autoHideMenuBar: true,
    show: false,
    webPreferences: { ...ISOLATED, partition: 'release-platform' },
  })
  keepInPlace(window.webContents, { isOwn: (shown) => isSamePage(shown, address) })
  window.once('ready-to-show', () => window.show())
  // Lets the next call create a new window.
  window.on('closed', () => {
    announcementsWindow = null
  })
  window.loadURL(address).catch((error) => {
    console.error('[System] announcements not loaded:', error)
    // Left hidden, the window could be neither seen nor closed.
    if (!window.isDestroyed()) window.show()
  })
  return window
}

function isSamePage(shown: string, wanted: string) {
  if (!URL.canParse(shown)) return false
  // The fragment is not compared, so jumps within the page are allowed, while `channel=test` in
  // place of `channel=production` makes it another page.
  const [one, other] = [new URL(shown), new URL(wanted)]
  return (
    one.origin === other.origin && one.pathname === other.pathname && one.search === other.search
  )
}
