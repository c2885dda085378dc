import { note } from './log'
import type { Permissions } from './permissions'
import { shell } from './shell'
import { prevented } from './stand-in'
import type { WebContents } from './web-contents'

const SHOWN = /^(https?|file|data|blob|about|javascript|devtools|chrome-error):/i

/**
 * A page, or a frame in it, leads to an address that no browser shows, e.g. "ms-settings:". The platform
 * hands it to Windows, which starts the program for it, unless somebody refuses.
 */
export async function followExternalLink(
  contents: WebContents,
  permissions: Permissions,
  { url, isMainFrame }: { url: string; isMainFrame: boolean },
) {
  if (SHOWN.test(url)) return
  if (isMainFrame && prevented(contents, 'will-navigate', { url, isMainFrame }, url)) return
  const details = { externalURL: url, isMainFrame, requestingUrl: contents.getURL() }
  if (await permissions.grants(contents, 'openExternal', details)) await shell.openExternal(url)
  else note('external-link-refused', { url })
}
