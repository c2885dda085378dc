import fs from 'node:fs'
import { app, BrowserWindow, dialog, Menu, screen, type WebContents } from 'electron'
import { handleCloseLogic } from './main/closing/close-flow'
import {
  flags,
  getExitFlagPath,
  hasHideOnStartup,
  removeHideOnStartup,
} from './main/closing/exit-flag'
import { watchSessionEnd } from './main/closing/session-end'
import { fitToScreen, sizeOn } from './main/screen/fit-to-screen'
import { DEV_SERVER, isAddressOfFile, isSameOrigin } from './main/screen/own-address'
import { createTray, getTray } from './main/screen/tray'
import { openWebAddress } from './main/screen/web-address'
import { appConfig } from './main/settings/config'
import { ISOLATED, keepInPlace } from './modules/base/keep-in-place'
import { getResourcePath } from './modules/base/resource-path'
import { shellState } from './shell-state'

/** `--ground` of the page's theme: seen until the page knows how it looks. */
const GROUND = { light: '#f1efea', dark: '#171512' }
const LOAD_ABORTED = -3

/** After these exits a machine started the program again, not the operator. */
const UNATTENDED_EXITS = ['crash', 'crash_limit', 'update']

/** Whether a new window stays in the tray: it was there when the last run ended without the operator. */
export function shouldStartHiddenInTray(): boolean {
  return hasHideOnStartup() && UNATTENDED_EXITS.includes(lastExitReason())
}

function lastExitReason(): string {
  const file = getExitFlagPath()
  if (!fs.existsSync(file)) return ''
  try {
    return String(JSON.parse(fs.readFileSync(file, 'utf8'))?.reason ?? '')
  } catch (error) {
    console.warn('[Main] exit-flag.json cannot be read, the window is shown:', error)
    return ''
  }
}

export function createWindow() {
  // Also when it fails: the next start of the program then tries again.
  shellState.windowExpected = false
  // The platform's own menu opens the developer tools, and its "Exit" asks no question.
  Menu.setApplicationMenu(null)
  const size = sizeOn(screen.getPrimaryDisplay())
  const window = new BrowserWindow({
    ...size,
    minWidth: size.width,
    minHeight: size.height,
    title: '澜舟印坊',
    icon: getResourcePath('icon.ico'),
    frame: false,
    backgroundColor: appConfig.is_dark ? GROUND.dark : GROUND.light,
    show: false,
    webPreferences: {
      ...ISOLATED,
      preload: getResourcePath('out/preload/main.cjs'),
      // The page goes on receiving orders and states while the window is hidden.
      backgroundThrottling: false,
    },
  })
  shellState.mainWindow = window
  shellState.windowPlaced = false

  fitToScreen(window)
  loadPage(window)
  window.once('ready-to-show', () => showFirst(window))
  window.on('show', removeHideOnStartup)
  watchSessionEnd(window)
  window.on('close', (event) => {
    if (flags.forceQuit) return
    event.preventDefault()
    void handleCloseLogic()
  })
  window.on('closed', () => {
    if (shellState.mainWindow === window) shellState.mainWindow = null
  })
}

function loadPage(window: BrowserWindow) {
  const keepAt = (isOwn: (address: string) => boolean) =>
    keepInPlace(window.webContents, { isOwn, onOutside: openWebAddress, mayAsk: 'everything' })
  const ignore = () => {} // the load-failure event has told it already
  if (!app.isPackaged) {
    keepAt((address) => isSameOrigin(address, DEV_SERVER))
    window.webContents.once('did-finish-load', () => window.webContents.openDevTools())
    window.loadURL(DEV_SERVER).catch(ignore)
    return
  }
  const page = getResourcePath('out/ui/index.html')
  keepAt((address) => isAddressOfFile(address, page))
  console.log(`[Main] page ${page} ${fs.existsSync(page) ? 'found' : 'missing'}`)
  window.webContents.on('did-fail-load', onIndexFailLoad)
  window.webContents.once('did-finish-load', () =>
    window.webContents.off('did-fail-load', onIndexFailLoad),
  )
  window.loadFile(page).catch(ignore)
}

function onIndexFailLoad(
  _event: unknown,
  code: number,
  description: string,
  address: string,
  isMainFrame: boolean,
) {
  if (!isMainFrame || code === LOAD_ABORTED) return
  console.error(`[Main] the page cannot be loaded: ${code} ${description} ${address}`)
  // The platform's own error box would halt the whole program, printing included, until it is answered.
  void dialog.showMessageBox({
    type: 'error',
    title: '界面资源加载失败',
    message: '界面资源加载失败，请重新安装或将程序加入安全软件信任区',
    noLink: true,
  })
}

/**
 * Calls back after the first load that brought the page. The platform ends a failed load with the same
 * event, for the error page that it puts in the place.
 */
export function oncePageLoaded(contents: WebContents, callback: () => void) {
  let failed = false
  contents.on('did-start-loading', () => {
    failed = false
  })
  contents.on('did-fail-load', (_event, code, _description, _address, isMainFrame) => {
    failed ||= isMainFrame && code !== LOAD_ABORTED
  })
  contents.on('did-finish-load', function onLoaded() {
    if (failed) return
    contents.off('did-finish-load', onLoaded)
    callback()
  })
}

/** The platform says that a page is painted also when the operator has brought its window forward by then. */
export function showFirst(window: BrowserWindow) {
  shellState.windowPlaced = true
  const restore = shellState.pendingWindowStateRestore
  shellState.pendingWindowStateRestore = null
  if (window.isVisible()) {
    if (restore?.maximized) window.maximize()
    return
  }
  if (!restore) {
    if (shouldStartHiddenInTray()) keepInTray(window)
    else window.show()
    return
  }
  console.log('[CrashRecover] the window comes back as it was:', restore)
  if (restore.skipTaskbar) keepInTray(window)
  // Maximising shows a window, so one in the tray waits until the operator wants it.
  if (restore.maximized) window.once('show', () => window.maximize())
  if (restore.visible || restore.minimized) window.show()
  if (restore.minimized) window.minimize()
}

function keepInTray(window: BrowserWindow) {
  if (!getTray()) createTray()
  window.setSkipTaskbar(true)
}
