import { safeSendToRenderer } from '../modules/base/safe-send'
import type { MainEvents } from '../shared/bridge/events'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData } from '../shared/records/order-data'
import { shellState } from '../shell-state'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { now } from './send-frame'

const QUEUE_PUSH_DELAY_MS = 250

/** Tells the page what has come, and wakes the printers. */
export const arrivalNotices = {
  /** Orders of the start are in the list that the page asks for. */
  notifyFrontendOrderAdded(this: Client, orderId: CloudId, orderData: OrderData): void {
    if (this.isAppStartingUp) return
    if (!this.mainWindow) console.warn(`[WebSocket] no window to announce order ${orderId} in`)
    const order = { order_id: orderId, ...orderData, added_at: now() }
    this.safeSendToRenderer('new-order-received', order)
    // Not at once for each of hundreds of missed orders: the store knows when it told the page last.
    this.queueManager?.notifyQueueUpdate()
    this.notifyQueueUpdate()
  },

  /** A burst of changes gives one push, after its last one. */
  notifyQueueUpdate(this: Client): void {
    clearTimeout(this._queueUpdateTimerId ?? undefined)
    this._queueUpdateTimerId = setTimeout(() => pushQueue(this), QUEUE_PUSH_DELAY_MS).unref()
  },

  flushQueueUpdateNotify(this: Client): void {
    if (this._queueUpdateTimerId) pushQueue(this)
  },

  /** Once for all orders that one write has brought into the queue. Does not wait for the printers. */
  triggerAutoPrintQueueProcessing(this: Client): void {
    if (this._isWaking) return
    this._isWaking = true
    setImmediate(() => {
      this._isWaking = false
      wakePrinters(this)
    })
  },

  dispatchEvent<Channel extends keyof MainEvents>(
    this: Client,
    channel: Channel,
    payload = {} as MainEvents[Channel],
  ): void {
    safeSendToRenderer(this.mainWindow, channel, ...([payload] as never))
  },
}

/** A paused queue stays as it is. */
function wakePrinters(client: Client) {
  const handler = shellState.autoPrintQueueHandler
  try {
    if (handler?.getQueueStatus().isPaused) return
    if (handler) return void handler.startAllPrinterQueues()
  } catch (error) {
    console.error('[WebSocket] The printers were not woken:', error)
  }
  const queueLength = client.printQueue.length
  client.safeSendToRenderer('trigger-queue-processing', { timestamp: Date.now(), queueLength })
}

function pushQueue(client: Client) {
  clearTimeout(client._queueUpdateTimerId ?? undefined)
  client._queueUpdateTimerId = null
  client.queueManager?.notifyQueueUpdate()
  client.safeSendToRenderer('queue-file-changed', {
    type: 'queue-updated',
    timestamp: Date.now(),
    queueLength: client.printQueue.length,
  })
}
