import type * as Electron from 'electron'
import { browser } from './browser'
import type { WebContents } from './web-contents'

type RequestHandler = Parameters<Electron.Session['setPermissionRequestHandler']>[0]
type CheckHandler = Parameters<Electron.Session['setPermissionCheckHandler']>[0]
type Permission = Parameters<NonNullable<CheckHandler>>[1]

/** The browser's names for what a page may be granted, each with the platform's. */
const names: Record<string, Permission> = {
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-sanitized-write',
  geolocation: 'geolocation',
  notifications: 'notifications',
  camera: 'media',
  microphone: 'media',
  midi: 'midi',
  'idle-detection': 'idle-detection',
  'local-fonts': 'local-fonts',
  'screen-wake-lock': 'screen-wake-lock',
  'window-management': 'window-management',
}

/** What the pages of one session may do. The platform grants everything unless a handler refuses. */
export class Permissions {
  onRequest: RequestHandler = null
  onCheck: CheckHandler = null

  /**
   * The browser cannot hand on a single request: the handlers are asked about everything when a page
   * opens, and again when they change.
   */
  async tellBrowser(contents: WebContents, browserContextId: string | undefined) {
    const { send } = await browser()
    const told = Object.entries(names).map(async ([name, permission]) => {
      const setting = (await this.grants(contents, permission)) ? 'granted' : 'denied'
      await send('Browser.setPermission', { permission: { name }, setting, browserContextId })
    })
    await Promise.all(told)
  }

  async grants(contents: WebContents, permission: Permission, details: object = {}) {
    const asking = contents as unknown as Electron.WebContents
    if (this.onCheck && !this.onCheck(asking, permission, '', details as never)) return false
    const { onRequest } = this
    if (!onRequest) return true
    return new Promise<boolean>((answer) => {
      onRequest(asking, permission, answer, details as never)
    })
  }
}
