import { setImmediate as nextTurn } from 'node:timers/promises'
import { WebSocket } from 'ws'
import {
  cleanupOrphanDownloadTempFiles,
  getOrCreateDefaultDownloadDir,
} from '../modules/auto-print/download-dir'
import { getOrderAbandon } from '../modules/order/order-abandon'
import { SHARED_API_CONFIG } from '../shared/api-client'
import { randomLetters } from '../shared/random-letters'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { followLink } from './link-events'
import { identityOf, isLinkOpen, sendFrame } from './send-frame'

const LONGEST_PAUSE_MS = 60_000
const HELD_FILE_PAUSE_MS = 500
const HANDSHAKE_LIMIT_MS = 60_000

const SOCKET_OPTIONS = {
  /** for the farewell of a peer that may be gone */
  closeTimeout: 2000,
  perMessageDeflate: false,
  followRedirects: false,
}

/** The socket itself: opened, kept open for months, closed for good. */
export const connection = {
  connect(this: Client): void {
    if (isMemoryMissing(this)) {
      tryLater(this, HELD_FILE_PAUSE_MS)
      return
    }
    this.offlineMessages.carryOutNotices()
    this.offlineMessages.finishKnown()
    this.serverUrl = this.getServerUrl()
    dropSocket(this)
    try {
      this.ws = new WebSocket(this.serverUrl, {
        ...SOCKET_OPTIONS,
        maxPayload: this._maxPayload,
        headers: {
          'User-Agent': 'Electron-Print-Client',
          Origin: `http://${this.extractHostname(this.serverUrl)}`,
        },
      })
      followLink(this, this.ws)
      limitHandshake(this.ws)
    } catch (error) {
      console.error(`[WebSocket] ${this.serverUrl} cannot be reached:`, error)
      if (this.enableAutoReconnect) this.reconnect()
    }
  },

  /** The first frame on every link. */
  registerTerminalClient(this: Client): void {
    const registration = { type: 'register_electron_client', device_unique_id: identityOf(this) }
    if (!sendFrame(this, registration)) console.log('[WebSocket] not registered: the link is down')
  },

  /** Many terminals must not come back in step after the server was away. */
  reconnect(this: Client): void {
    if (this._reconnectTimerId) return
    const pause = Math.min(this.reconnectInterval * 1.5 ** this.reconnectAttempts, LONGEST_PAUSE_MS)
    const jitter = 1 + 0.2 * (Math.random() - 0.5)
    this.reconnectAttempts++
    tryLater(this, pause * jitter)
  },

  disconnect(this: Client): void {
    clearTimeout(this._reconnectTimerId ?? undefined)
    this._reconnectTimerId = null
    this.enableAutoReconnect = false
    this._failedIntakes.stop()
    // Nobody could tell this client any more that one of its orders was cancelled.
    for (const intake of this._intakes) intake.stop('dropped')
    // The next client reads these files when it is made.
    for (const kept of [this.offlineMessages, this.cancelDedup, this.completeDedup]) {
      kept.flushSave()
    }
    this.flushQueueUpdateNotify()
    this.stopHeartbeat()
    if (isLinkOpen(this)) this.ws?.close()
    else if (this.ws?.readyState === WebSocket.CONNECTING) this.ws.terminate()
    this.isConnected = false
  },

  notifyConnectionLost(this: Client, code: number, reason: string): void {
    const { reconnectAttempts } = this
    const loss = { code, reason, timestamp: Date.now(), reconnectAttempts }
    this.safeSendToRenderer('connection-lost', loss)
    this.safeSendToRenderer('connection-status-changed', { connected: false })
  },

  setDeviceUniqueId(this: Client, id: string): void {
    if (id) this.deviceUniqueId = id
    else console.error('[WebSocket] an empty device id is refused')
  },

  generateClientId(this: Client): string {
    return `electron_${Date.now()}_${randomLetters(9)}`
  },

  getServerUrl(this: Client): string {
    return process.env.WEBSOCKET_URL || SHARED_API_CONFIG.WEBSOCKET_URL
  },

  extractHostname(this: Client, address: string): string {
    return new URL(address).hostname
  },

  /** In a turn of its own, since it looks into every folder of an order. */
  async preloadDownloadDir(this: Client): Promise<void> {
    await nextTurn()
    try {
      cleanupOrphanDownloadTempFiles(getOrCreateDefaultDownloadDir())
    } catch (error) {
      console.warn('[WebSocket] the download folder is not prepared:', error)
    }
  },
}

function tryLater(client: Client, pause: number) {
  client._reconnectTimerId ??= setTimeout(() => {
    client._reconnectTimerId = null
    client.connect()
  }, pause).unref()
}

/** Who does not know what was said before takes a copy for news, and a deleted order for a new one. */
function isMemoryMissing({ offlineMessages }: Client) {
  const outbox = getOrderAbandon()
  if (offlineMessages.isUnread) void offlineMessages.flush()
  if (outbox.isUnread) void outbox.saved()
  return offlineMessages.isUnread || outbox.isUnread
}

/** The socket's own limit ends silence only: a server that sends a byte a minute would hold it for ever. */
function limitHandshake(ws: WebSocket) {
  const limit = setTimeout(() => ws.terminate(), HANDSHAKE_LIMIT_MS).unref()
  for (const outcome of ['open', 'close']) ws.once(outcome, () => clearTimeout(limit))
}

/** A socket that was replaced must stay silent, whatever still becomes of it. */
function dropSocket(client: Client) {
  const { ws } = client
  if (!ws) return
  ws.removeAllListeners()
  // Aborting one that still connects raises an error a tick later.
  ws.on('error', () => {})
  if (ws.readyState === WebSocket.CONNECTING || ws.readyState === WebSocket.OPEN) ws.terminate()
  // Its own end would have told so, had it come before this.
  client._wasDisconnected ||= client.isConnected
  client.isConnected = false
  client.ws = null
}
