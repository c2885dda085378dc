/*
 * Carries out the title bar's requests on the main window, which is looked up anew for each of
 * them. The simple buttons share a wrapper that skips a missing or destroyed window and logs
 * errors. Closing either hides the window in the tray or runs the close logic, depending on the
 * setting and on whether a tray icon can be had.
 */
import type { BrowserWindow } from 'electron'
import type { WindowRequests } from '../../shared/bridge/requests'
import { t } from '../../shared/messages'
import { writeHideOnStartup } from '../closing/exit-flag'
import type { ShellContext } from '../context'
import { bringMainWindowForward } from '../screen/bring-forward'
import { createTray, getTray, showBalloonTip } from '../screen/tray'
import { handleRequests } from './handle'

/** Answers the buttons of the page's title bar. */
export function register(ctx: ShellContext) {
  const { getMainWindow, appConfig } = ctx

  const liveWindow = () => {
    const window = getMainWindow()
    return window && !window.isDestroyed() ? window : null
  }
  // Errors end in the log, so a window that refuses to minimize, say, does not reject the page's
  // request.
  const withWindow = (action: (window: BrowserWindow) => void) => () => {
    try {
      const window = liveWindow()
      if (window) action(window)
    } catch (error) {
      console.error('[Window] request failed:', error)
    }
  }

  handleRequests<WindowRequests>({
    'minimize-window': withWindow((window) => window.minimize()),
    'maximize-window': withWindow((window) =>
      window.isMaximized() ? window.unmaximize() : window.maximize(),
    ),
    'focus-window': withWindow(bringMainWindowForward),
    'close-window': async () => {
      const window = liveWindow()
      if (!window) return
      // The setting is tested first, because hasTray() may create an icon that nobody wanted.
      if (appConfig.minimize_to_tray && hasTray()) hideToTray(window)
      else await ctx.handleCloseLogic()
    },
  })
}

/** Without its icon a hidden window could not be brought back. */
function hasTray(): boolean {
  // createTray() can leave no icon without throwing, so the icon is looked for again afterwards.
  if (!getTray()) createTray()
  if (!getTray()) console.warn('[CloseWindow] no tray icon: closing instead of hiding')
  return getTray() !== null
}

function hideToTray(window: BrowserWindow) {
  window.setSkipTaskbar(true)
  writeHideOnStartup()
  window.hide()
  showBalloonTip(t('main.notify.minimizedTitle'), t('main.notify.minimizedBody'))
}
