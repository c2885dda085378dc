import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { now, sendFrame } from './send-frame'

/** Finds out when the other side is gone though the socket looks open, as it does after a sleep. */
export const heartbeat = {
  startHeartbeat(this: Client): void {
    this.stopHeartbeat()
    this.heartbeatTimeouts = 0
    this.heartbeatInterval = setInterval(() => {
      if (sendFrame(this, { type: 'heartbeat_ping', timestamp: now(), from: 'client' })) {
        awaitAnswer(this)
      }
    }, this.heartbeatIntervalTime).unref()
  },

  stopHeartbeat(this: Client): void {
    clearInterval(this.heartbeatInterval ?? undefined)
    this.heartbeatInterval = null
    stopWaiting(this)
  },

  /** Any sign of life counts for every ping that is under way. */
  resetHeartbeatTimeout(this: Client): void {
    stopWaiting(this)
    this.heartbeatTimeouts = 0
  },

  sendHeartbeatResponse(this: Client): void {
    sendFrame(this, { type: 'heartbeat_response', timestamp: now() })
  },
}

/** Each ping is judged by itself: a later one does not lengthen the wait. */
function awaitAnswer(client: Client) {
  const wait = setTimeout(() => {
    client._heartbeatWaits.delete(wait)
    client.heartbeatTimeouts++
    if (client.heartbeatTimeouts >= client.maxHeartbeatTimeouts) client.ws?.close()
  }, client.heartbeatTimeoutTime).unref()
  client._heartbeatWaits.add(wait)
}

function stopWaiting({ _heartbeatWaits }: Client) {
  for (const wait of _heartbeatWaits) clearTimeout(wait)
  _heartbeatWaits.clear()
}
