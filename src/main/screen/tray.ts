/*
 * Keeps the program's single tray icon and its menu, and shows desktop notifications. initTray
 * hands in how to reach the main window and how to quit; clicks on the icon, the menu or a
 * notification use these at the time of the click. Errors while making the icon or a notification
 * are logged and not passed on, so the program goes on without them.
 */
import fs from 'node:fs'
import { type BrowserWindow, Menu, Notification, nativeImage, Tray } from 'electron'
import { getResourcePath } from '../../modules/base/resource-path'
import { t } from '../../shared/messages'
import { bringMainWindowForward } from './bring-forward'
import { openManualWindow } from './manual-window'

interface TrayDependencies {
  getMainWindow(): BrowserWindow | null
  handleCloseLogic(): Promise<void>
}

const ICON = 'src/assets/icons/icon.ico'
const PICTURE = 'src/assets/icons/icon_256.png'

/**
 * Until initTray is called, a click finds no window and quitting does nothing.
 */
let getMainWindow: TrayDependencies['getMainWindow'] = () => null
let handleCloseLogic: TrayDependencies['handleCloseLogic'] = async () => {}
let tray: Tray | null = null
/** Held, since a notification that is collected as garbage no longer answers its click. */
let notification: Notification | null = null

export function initTray(deps?: Partial<TrayDependencies>) {
  if (typeof deps?.getMainWindow === 'function') getMainWindow = deps.getMainWindow
  if (typeof deps?.handleCloseLogic === 'function') handleCloseLogic = deps.handleCloseLogic
}

export const getTray = (): Tray | null => tray

/** Makes the icon, or makes it anew; without an icon file there is none. */
export function createTray() {
  // Without this a second call would leave two icons; it also means that the old icon is gone when
  // no file is found.
  destroyTray()
  try {
    const places = [ICON, PICTURE].map(getResourcePath)
    const file = places.find((place) => fs.existsSync(place))
    if (!file) {
      console.warn('[Tray] no icon file:', places.join(', '))
      return
    }
    const image = nativeImage.createFromPath(file)
    // A file that exists may still give an empty image; then the platform gets the path itself.
    tray = new Tray(image.isEmpty() ? file : image)
    tray.setToolTip(t('main.tray.tooltip'))
    tray.setContextMenu(buildMenu())
    tray.on('click', showMainWindow)
  } catch (error) {
    console.error('[Tray] not created:', (error as Error).message)
    // The icon may already be there when setting its tooltip or menu fails, so it is taken away
    // again.
    destroyTray()
  }
}

export function destroyTray() {
  tray?.destroy()
  tray = null
}

/** Shows a silent desktop notification; a click on it brings the window back. */
export function showBalloonTip(title: string, body: string) {
  try {
    if (!Notification.isSupported()) {
      console.log('[BalloonTip] this system shows no notifications')
      return
    }
    const picture = getResourcePath(PICTURE)
    const icon = fs.existsSync(picture) ? { icon: picture } : {}
    notification = new Notification({ title, body, silent: true, ...icon })
    notification.on('click', showMainWindow)
    notification.show()
  } catch (error) {
    console.error('[BalloonTip] not shown:', (error as Error).message)
  }
}

function buildMenu() {
  return Menu.buildFromTemplate([
    { label: t('main.tray.showMainWindow'), click: showMainWindow },
    { label: t('main.tray.openManual'), click: () => void showManual() },
    { label: t('main.tray.quit'), click: () => void handleCloseLogic() },
  ])
}

const showMainWindow = () => void bringMainWindowForward(getMainWindow())

async function showManual() {
  // The menu doesn't wait for the promise, so an error has to be caught here.
  try {
    await openManualWindow()
  } catch (error) {
    console.error('[Tray] manual not opened:', (error as Error).message)
  }
}
