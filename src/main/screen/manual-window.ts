import { BrowserWindow } from 'electron'
import { ISOLATED, keepInPlace } from '../../modules/base/keep-in-place'
import { getResourcePath } from '../../modules/base/resource-path'
import { getDeployment } from '../../shared/deployment'
import { t } from '../../shared/messages'
import { bringForward } from './bring-forward'
import { isSameOrigin } from './own-address'

/** Pages of the release platform keep their data apart, and are not bound by the operator's page's policy. */
const PARTITION = 'release-platform'

let manualWindow: BrowserWindow | null = null

/** Shows the online manual in the one window that it has. */
export function openManualWindow(): { success: true } {
  if (manualWindow && !manualWindow.isDestroyed()) bringForward(manualWindow)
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
      ...ISOLATED,
      preload: getResourcePath('out/preload/manual.cjs'),
      partition: PARTITION,
    },
  })
  window.on('page-title-updated', (event) => event.preventDefault())
  window.once('ready-to-show', () => window.show())
  window.on('closed', () => {
    manualWindow = null
  })

  const { releasePlatform } = getDeployment()
  const load = (address: string) =>
    window.loadURL(address).catch((error) => {
      console.error('[System] manual not loaded:', error)
      // Left hidden, the window could be neither seen nor closed, and no other would be opened.
      if (!window.isDestroyed()) window.show()
    })
  keepInPlace(window.webContents, {
    isOwn: (address) => isSameOrigin(address, releasePlatform),
    onNewWindow: (address) => void load(address),
    mayAsk: ['open-external-url'],
    restMs: 1000,
  })
  void load(`${releasePlatform}/site/manual`)
  return window
}
