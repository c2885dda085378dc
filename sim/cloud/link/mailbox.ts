import type { Frame } from '../shop'

/** What the order server keeps for one terminal, besides its orders. */
export class Mailbox {
  /** it has registered before */
  met = false
  /** notices that it gets with its next answer about missed messages */
  notices: { at: string; frame: Frame }[] = []

  /** A notice that is told live comes once more with the missed messages, when it is of an order's end. */
  keep(frame: Frame, isLinked: boolean) {
    // An order that prints anew must not be stopped by what was told of it before.
    if (frame.type === 'reprint_receive') {
      this.notices = this.notices.filter((notice) => notice.frame.order_id !== frame.order_id)
    }
    if (!notices.includes(frame.type)) return false
    if (isLinked && !toldTwice.includes(frame.type)) return false
    this.notices.push({ at: new Date().toISOString(), frame })
    return true
  }
}

const toldTwice = ['cancel_print_order', 'complete_print_order']
const notices = [...toldTwice, 'reprint_receive', 'reprint_cancel', 'store_status_change']
