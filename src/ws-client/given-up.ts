import { getOrderAbandon } from '../modules/order/order-abandon'
import type { OrderFrame } from '../modules/order/order-frames'
import { isSameGroup } from '../modules/order/order-match'
import type { PrintTask } from '../shared/records/print-task'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { isMeantBy, partOf, type SoundMessage } from './known-order'
import { isOrderMessage, soundMessage } from './sound-order'

/** Orders that the operator has deleted while they waited. */
export const givenUp = {
  /** What came of it until now is not to be printed either; what is pushed from now on is. */
  noteGivenUp(this: Client, task: PrintTask): void {
    const isMeant = (order: OrderFrame) => {
      const message = isOrderMessage(order) && soundMessage(order)
      return message ? isMeantBy(message, task) : false
    }
    getOrderAbandon().notePart(task)
    this.offlineMessages.withdraw(isMeant)
    for (const intake of this._intakes) if (isMeant({ ...intake.message })) intake.stop('withdrawn')
  },

  /** Whether an order that has just come is to be taken in. Else its receipt is all that is owed, if anything. */
  isOrderWanted(this: Client, order: OrderFrame): boolean {
    const message = isOrderMessage(order) && soundMessage(order)
    if (!message) return true
    dropReceipts(this, message)
    const answer = getOrderAbandon().hear(partOf(message))
    if (answer === 'is given up') this.confirmReceipt(order, false)
    // Unconfirmed it comes again, should the cloud still count on this terminal.
    if (answer === 'is unsure') this._failedIntakes.noteFailure(message)
    return answer === 'is wanted'
  },
}

/** Those that are owed for earlier pushes would stand for this one. */
function dropReceipts(client: Client, { order_id, order_data }: SoundMessage) {
  client.pendingConfirmations = client.pendingConfirmations.filter(
    ({ orderId, orderData }) =>
      String(orderId) !== String(order_id) || !isSameGroup(orderData.group_id, order_data.group_id),
  )
}
