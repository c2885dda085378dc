import {
  isOvertakenBy,
  isPushedAfter,
  isReplacedBy,
  isWithdrawnBy,
} from '../modules/order/order-frames'
import type { CloudId } from '../shared/records/cloud'
import type { PrintTask } from '../shared/records/print-task'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { Intake } from './intake'
import { confirmKnown, isKnown, isMeantBy } from './known-order'
import { identityOf, now, sendFrame } from './send-frame'
import { isOrderMessage, soundMessage } from './sound-order'
import type { Frame } from './types'

/** Catches up on what came while the link was down. */
export const offlineReplay = {
  async processOfflineMessages(this: Client): Promise<void> {
    await this.offlineMessages.process()
  },

  requestOfflineMessages(this: Client): void {
    sendFrame(this, {
      type: 'request_offline_messages',
      device_unique_id: identityOf(this),
      last_message_id: this.offlineMessages.lastMessageId,
      timestamp: now(),
    })
  },

  async handleOfflineMessagesResponse(this: Client, { messages }: Frame): Promise<void> {
    if (!Array.isArray(messages)) return
    await this.offlineMessages.handleResponse(messages)
    await this.processOfflineMessages()
  },

  /** All that is owed of an order that is here, or was withdrawn before it could be taken in. */
  confirmReceipt(this: Client, message: Frame, isHere: boolean): void {
    const order = isOrderMessage(message) && soundMessage(message)
    if (!order) return
    if (!isHere) {
      this.sendOrderReceivedConfirmation(order.order_id, order.order_data)
      return
    }
    const intake = new Intake(order, this.ws)
    this._intakes.add(intake)
    // Fails only when this client ends, and its successor is sent the order again.
    const isOver = confirmKnown(this, intake).catch(() => {})
    void isOver.then(() => this._intakes.delete(intake))
  },

  /** What is on its way into the queue must not get there after what has come now. */
  stopIntakes(this: Client, message: Frame, wasMissed: boolean): void {
    for (const kept of [this._taskFolders, this._failedIntakes]) kept.forget(message)
    for (const intake of this._intakes) {
      const order = { ...intake.message }
      if (wasMissed && (intake.link === this.ws || isPushedAfter(order, message))) continue
      if (isWithdrawnBy(order, message)) intake.stop('withdrawn')
      else if (isReplacedBy(order, message)) intake.stop('replaced')
      else if (isOvertakenBy(order, message)) this.offlineMessages.keepReprint(order)
    }
    // Nor would anybody send one again whose files have not come yet.
    for (const { ...order } of this._failedIntakes.messages) {
      if (isOvertakenBy(order, message)) this.offlineMessages.keepReprint(order)
    }
  },

  /**
   * Whether the order may have been pushed anew without a task that tells of it: the push was missed, or is on its way
   * into the queue.
   */
  mayBePushedAnew(this: Client, order: PrintTask): boolean {
    if (!this.isConnected || !this.offlineMessages.isCaughtUp(order)) return true
    const onTheirWay = [...this._intakes].map(({ message }) => message)
    return [...onTheirWay, ...this._failedIntakes.messages].some(
      (message) => isMeantBy(message, order) && !isKnown(this, message),
    )
  },

  /** For a shop that starts anew: what its predecessor's customers ordered must not print there. */
  forgetOrders(this: Client): void {
    for (const intake of this._intakes) intake.stop('dropped')
    this.offlineMessages.clear()
    this.notifiedOrdersCache.clear()
  },

  isOrderNotified(
    this: Client,
    orderId: CloudId,
    orderSn?: CloudId,
    groupId?: CloudId | null,
    pushedAt?: string,
  ): { inQueue: boolean; inRecords: boolean } {
    return this.queueStore.isOrderNotified(orderId, orderSn, groupId, pushedAt)
  },

  markOrderAsNotified(
    this: Client,
    orderId: CloudId,
    orderSn?: CloudId,
    groupId?: CloudId | null,
  ): void {
    this.queueStore.markOrderAsNotified(orderId, orderSn, groupId)
  },

  /** Ends the start, since now it is known which orders are queued. */
  async loadQueueFromFile(this: Client): Promise<boolean> {
    if (!this.queueManager) return false
    this.isAppStartingUp = false
    for (const { order_sn, order_no, order_id, id, group_id } of this.queueManager.queue) {
      this.markOrderAsNotified(order_id || id, order_sn || order_no, group_id)
    }
    this.notifyQueueUpdate()
    return true
  },
}
