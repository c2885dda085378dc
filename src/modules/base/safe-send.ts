import type { BrowserWindow } from 'electron'
import type { MainEvents } from '../../shared/bridge/events'

type Payload<Channel extends keyof MainEvents> = MainEvents[Channel] extends undefined
  ? []
  : [payload: MainEvents[Channel]]

/** Pushes an event to a window's page; a window that is gone receives nothing, and no call fails. */
export function safeSendToRenderer<Channel extends keyof MainEvents>(
  window: BrowserWindow | null | undefined,
  channel: Channel,
  ...payload: Payload<Channel>
): void {
  try {
    if (!window || window.isDestroyed()) return
    const page = window.webContents
    if (page && !page.isDestroyed()) page.send(channel, ...payload)
  } catch (error) {
    console.error(`[System] Sending ${channel} to the page failed:`, error)
  }
}
