import { onScreen } from './browser'
import { screen } from './display'
import type { Page } from './page'

interface WindowPlace {
  width: number
  height: number
  minimized: boolean
  maximized: boolean
}

/** Gives the page the size and state of its window; on a screen a hidden window is only minimised. */
export function placeWindow(page: Promise<Page>, place: WindowPlace) {
  const { minimized, maximized } = place
  page
    .then(async ({ send, targetId, resize }) => {
      if (!onScreen) return resize(maximized ? screen.getPrimaryDisplay().workAreaSize : place)
      const windowState = minimized ? 'minimized' : maximized ? 'maximized' : 'normal'
      const { windowId } = await send('Browser.getWindowForTarget', { targetId })
      await send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    })
    .catch(() => {}) // the window was closed meanwhile
}
