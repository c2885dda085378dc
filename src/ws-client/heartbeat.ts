import { notBuilt } from '../shared/not-built'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'

/** Finds out when the other side is gone though the socket looks open. */
export const heartbeat = {
  startHeartbeat(this: Client): void {
    notBuilt('startHeartbeat')
  },
  stopHeartbeat(this: Client): void {
    notBuilt('stopHeartbeat')
  },
  resetHeartbeatTimeout(this: Client): void {
    notBuilt('resetHeartbeatTimeout')
  },
  sendHeartbeatResponse(this: Client): void {
    notBuilt('sendHeartbeatResponse')
  },
}
