import fs from 'node:fs'
import type { BrowserWindowConstructorOptions } from 'electron'
import { onScreen } from './browser'
import { openPage, type Page, type PageListener } from './page'
import { holdWindowSource, PRELOAD_WORLD, pageWorldSource, preloadWorldSource } from './page-worlds'
import type { Session } from './session'

/** Opens the browser's page of a new window, with its preload script and all that is followed on it. */
export async function openWindowPage(
  options: BrowserWindowConstructorOptions,
  session: Session,
  listener: PageListener,
): Promise<Page> {
  const { width = 800, height = 600, webPreferences = {} } = options
  const browserContextId = await session.browserContextId()
  const page = await openPage({ width, height, browserContextId }, listener)
  const { send } = page
  const scripts = [{ source: pageWorldSource, worldName: undefined as string | undefined }]
  if (webPreferences.preload) {
    const source = preloadWorldSource(fs.readFileSync(webPreferences.preload, 'utf8'))
    scripts.push({ source, worldName: PRELOAD_WORLD })
  }
  if (onScreen) scripts.push({ source: holdWindowSource, worldName: undefined })
  await Promise.all([
    send('Page.enable'),
    send('Runtime.enable'),
    send('Network.enable'),
    send('Page.setLifecycleEventsEnabled', { enabled: true }),
    onScreen || page.resize({ width, height }),
    paintGround(page, options.backgroundColor),
    send('Runtime.addBinding', { name: 'toMainProcess', executionContextName: PRELOAD_WORLD }),
    send('Runtime.addBinding', { name: 'toWindow' }),
    ...scripts.map((script) => send('Page.addScriptToEvaluateOnNewDocument', script)),
  ])
  return page
}

/** What is seen where the page itself paints nothing. */
function paintGround({ send }: Page, color = '') {
  const [r, g, b] = (/^#(..)(..)(..)$/.exec(color) ?? []).slice(1).map((part) => parseInt(part, 16))
  if (r === undefined || g === undefined || b === undefined) return
  return send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } })
}
