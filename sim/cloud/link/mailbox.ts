import { keepOrder, undelivered } from '../orders/kept-orders'
import type { Frame, Shop } from '../shop'

/** What the order server keeps for one terminal. */
export class Mailbox {
  /** it has registered before */
  met = false
  private notices: Frame[] = []

  constructor(private readonly device: string) {}

  /** Takes a frame that is on its way to the terminal. False when it will not be told again. */
  keep(shop: Shop, frame: Frame, isLinked: boolean) {
    if (orders.includes(frame.type)) {
      keepOrder(shop, this.device, frame)
      return true
    }
    if (!notices.includes(frame.type)) return false
    if (isLinked && !toldTwice.includes(frame.type)) return false
    this.notices.push(frame)
    return true
  }

  /**
   * First the notices, each with a new time, and whether or not they were told live. Then the orders as they
   * were, until the terminal has confirmed them: those that are open still, whatever was said of them before.
   */
  missed(shop: Shop): Frame[] {
    const timestamp = new Date().toISOString()
    return [
      ...this.notices.map((notice) => ({ ...notice, timestamp })),
      ...undelivered(shop, this.device).map(({ message }) => message),
    ]
  }

  /** An answer about missed messages tells each notice for the last time. */
  answer(shop: Shop): Frame[] {
    const messages = this.missed(shop)
    this.notices = []
    return messages
  }
}

const orders = ['new_print_order', 'reprint_order']
const toldTwice = ['cancel_print_order', 'complete_print_order']
const notices = [...toldTwice, 'reprint_receive', 'reprint_cancel', 'store_status_change']
