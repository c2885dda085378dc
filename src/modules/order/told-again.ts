import { idText } from '../../shared/checked-values'
import { isOrderNotice, isSameSaying, isWithdrawnBy, type OrderFrame } from './order-frames'

const ALWAYS_TOLD_AGAIN = ['cancel_print_order', 'complete_print_order']
/** Later on everything is new, whether or not an answer came. */
const LATEST_COPY_MS = 60_000

/**
 * Tells a new notice from the copies of one that was heard before: a copy must not hit an order that was pushed
 * since. What the server repeats stands in README.md. Each copy carries a time of its own, so no time tells it. Its
 * place does: the first notices of a kind about an order are those heard since the server's last answer, and only
 * what goes beyond their number is new.
 *
 * What was heard since the last answer has to outlast the program: the caller keeps it with its messages.
 */
export class ToldAgain {
  /** what was heard before this link, which has not repeated it yet */
  private expected: OrderFrame[] = []
  private copiesEndAt = 0
  /** new orders that this link has brought before its answer */
  private pushed: OrderFrame[] = []
  /** what this link's answers have told: another one may tell it once more */
  private answered: OrderFrame[] = []
  isAnswered = false

  /** `heard`: what may come over this link as a copy, before its answer. */
  beginLink(heard: OrderFrame[]) {
    this.expected = [...heard]
    this.copiesEndAt = performance.now() + LATEST_COPY_MS
    this.pushed = []
    this.answered = []
    this.isAnswered = false
  }

  /** Some servers never answer: only what names the order is kept. */
  noteOrder({ type, order_id, order_data }: OrderFrame) {
    const { order_no, order_sn } = (order_data ?? {}) as OrderFrame
    this.pushed.push({ type, order_id, order_data: { order_no, order_sn } })
  }

  /** Copies may still come over the link. */
  get isRepeating(): boolean {
    return !this.isAnswered && performance.now() < this.copiesEndAt
  }

  /** Whether a notice that comes over the link says something new. */
  isNew(notice: OrderFrame): boolean {
    return !this.isRepeating || !takeFrom(this.expected, notice)
  }

  /** Whether the next answer may say the same once more. */
  willComeAgain(notice: OrderFrame): boolean {
    if (!notice.order_id && !notice.order_sn) return false
    return !this.isAnswered || ALWAYS_TOLD_AGAIN.includes(idText(notice.type))
  }

  /** What is new in an answer, beside what was heard since the last one. From here on the server counts anew, too. */
  takeAnswer(messages: OrderFrame[], heard: OrderFrame[]): OrderFrame[] {
    const { pushed } = this
    const expected = [...heard, ...this.answered]
    this.answered.push(...messages.filter(isOrderNotice))
    this.pushed = []
    this.isAnswered = true
    return messages.filter(
      (message) =>
        !isOrderNotice(message) ||
        // What was missed was said before the link was there, and so before all that came over it.
        (!takeFrom(expected, message) && !pushed.some((order) => isWithdrawnBy(order, message))),
    )
  }
}

/** Each notice that was heard accounts for one copy. Tells whether there was one that says the same. */
function takeFrom(heard: OrderFrame[], notice: OrderFrame) {
  const index = heard.findIndex((each) => isSameSaying(each, notice))
  if (index >= 0) heard.splice(index, 1)
  return index >= 0
}
