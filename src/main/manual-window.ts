/*
 * Opens the online manual in a window of its own and keeps a reference to it, so that later calls
 * use the window that is there. A link that asks for a new window is loaded in this one if it
 * leads to the release platform, and a navigation that the page starts is stopped if it leads
 * elsewhere.
 */
import { BrowserWindow } from 'electron'
import { getDeployment } from '../shared/deployment'
import { t } from '../shared/messages'
import { getResourcePath } from './resource-path'

let manualWindow: BrowserWindow | null = null

/** Shows the online manual in the one window that it has. */
export function openManualWindow(): { success: true } {
  if (manualWindow && !manualWindow.isDestroyed()) manualWindow.focus()
  else manualWindow = createManualWindow()
  return { success: true }
}

function createManualWindow() {
  const window = new BrowserWindow({
    width: 960,
    height: 720,
    minWidth: 760,
    minHeight: 560,
    title: t('main.tray.openManual'),
    autoHideMenuBar: true,
    show: false,
    webPreferences: {
      preload: getResourcePath('out/preload/manual.cjs'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
    },
  })
  // Keeps the title given above, which the page's own would otherwise replace.
  window.on('page-title-updated', (event) => event.preventDefault())
  window.once('ready-to-show', () => window.show())
  window.on('closed', () => {
    // Drops the reference, so the next call creates a new window.
    manualWindow = null
  })

  const load = (address: string) =>
    window.loadURL(address).catch((error) => {
      console.error('[System] manual not loaded:', error)
      // Left hidden, the window could be neither seen nor closed, and no other would be opened.
      if (!window.isDestroyed()) window.show()
    })
  window.webContents.setWindowOpenHandler(({ url }) => {
    if (isOnReleasePlatform(url)) void load(url)
    // Denied in either case, since an accepted address is already loading in this window.
    return { action: 'deny' }
  })
  window.webContents.on('will-navigate', (event) => {
    if (!isOnReleasePlatform(event.url)) event.preventDefault()
  })
  void load(`${getDeployment().releasePlatform}/site/manual`)
  return window
}

function isOnReleasePlatform(address: string): boolean {
  const { origin } = new URL(getDeployment().releasePlatform)
  // The parse test comes first because new URL() throws on text such as 'x'. Comparing origins
  // requires scheme, host and port to agree.
  return URL.canParse(address) && new URL(address).origin === origin
}
