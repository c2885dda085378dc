import { onScreen } from './browser'
import type { Page } from './page'

/** Puts a real window into the state that the program gave it; a hidden one is only minimised. */
export function showOnScreen(
  page: Promise<Page>,
  { minimized, maximized }: { minimized: boolean; maximized: boolean },
) {
  if (!onScreen) return
  const windowState = minimized ? 'minimized' : maximized ? 'maximized' : 'normal'
  page
    .then(async ({ send, targetId }) => {
      const { windowId } = await send('Browser.getWindowForTarget', { targetId })
      await send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    })
    .catch(() => {}) // the window was closed meanwhile
}
