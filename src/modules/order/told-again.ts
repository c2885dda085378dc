import { idText } from '../../shared/checked-values'
import { isOrderNotice, isWithdrawnBy, type OrderFrame, sayingOf } from './order-notices'

/** The server tells these over the link, and once more with its next answer about missed messages. */
const ALWAYS_TOLD_AGAIN = ['cancel_print_order', 'complete_print_order']

/**
 * Tells a new notice from one that was heard before.
 *
 * Of several things said about one order the last one counts: a notice acts on all that is here of its order
 * when it comes, and on nothing that comes later. But the server says the same up to three times: over the link,
 * again when a link that is back asks for what it missed, and once more in its next answer about missed messages.
 * Meanwhile the order may have been pushed anew. Each copy carries a time of its own, and the clocks of the
 * server and of this PC need not agree, so no time tells a copy. Its place does: the server repeats what it said
 * in the same order. Hence the first notices of a kind about an order are those heard since its last answer, and
 * only what goes beyond their number is new.
 *
 * What was heard since the last answer has to outlast the program: the caller keeps it with its messages.
 */
export class ToldAgain {
  /** how often this link has said each thing, as long as copies may come */
  private repeated: Map<string, number> | undefined
  /** new orders that this link has brought before its answer */
  private pushed: OrderFrame[] = []
  isAnswered = false

  beginLink(asksForMissed: boolean) {
    this.repeated = asksForMissed ? new Map() : undefined
    this.pushed = []
    this.isAnswered = false
  }

  noteOrder({ type, order_id, order_data }: OrderFrame) {
    this.pushed.push({ type, order_id, order_data })
  }

  /** Whether a notice that comes over the link says something new. */
  isNew(notice: OrderFrame, heard: OrderFrame[]): boolean {
    return !this.repeated || isBeyond(notice, heard, this.repeated)
  }

  /** Whether the next answer may say the same once more. */
  willComeAgain(notice: OrderFrame): boolean {
    if (!sayingOf(notice)) return false
    return !this.isAnswered || ALWAYS_TOLD_AGAIN.includes(idText(notice.type))
  }

  /** What is new in an answer. From here on the server counts anew, too. */
  takeAnswer(messages: OrderFrame[], heard: OrderFrame[]): OrderFrame[] {
    const { pushed } = this
    const told = new Map<string, number>()
    this.beginLink(false)
    this.isAnswered = true
    return messages.filter(
      (message) =>
        !isOrderNotice(message) ||
        // What was missed was said before the link was there, and so before all that came over it.
        (isBeyond(message, heard, told) && !pushed.some((order) => isWithdrawnBy(order, message))),
    )
  }
}

/** Counts the notice, too. */
function isBeyond(notice: OrderFrame, heard: OrderFrame[], told: Map<string, number>) {
  const saying = sayingOf(notice)
  const count = (told.get(saying) ?? 0) + 1
  told.set(saying, count)
  return !saying || count > heard.filter((message) => sayingOf(message) === saying).length
}
