import { notBuilt } from '../shared/not-built'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'

/** The socket itself: opened, kept open for months, closed for good. */
export const connection = {
  connect(this: Client): void {
    notBuilt('connect')
  },
  disconnect(this: Client): void {
    notBuilt('disconnect')
  },
  setDeviceUniqueId(this: Client, ...args: [id: string]): void {
    notBuilt('setDeviceUniqueId', args)
  },
}
