import { WebSocket } from 'ws'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { Frame } from './types'

/** A socket that is closing already swallows what it is given, without an error. */
export const isLinkOpen = ({ isConnected, ws }: Client) =>
  isConnected && ws?.readyState === WebSocket.OPEN

/** Tells whether the frame went out; that it arrives, only an answer can tell. */
export function sendFrame(client: Client, frame: Frame): boolean {
  if (!client.ws || !isLinkOpen(client)) return false
  try {
    client.ws.send(JSON.stringify(frame))
    return true
  } catch (error) {
    console.error('[WebSocket] not sent:', frame, error)
    return false
  }
}

/** What the order server knows this terminal by. */
export const identityOf = ({ deviceUniqueId, clientId }: Client) => deviceUniqueId || clientId

export const now = () => new Date().toISOString()
