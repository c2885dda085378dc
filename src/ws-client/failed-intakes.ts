import { isReplacedBy, isWithdrawnBy, type OrderFrame } from '../modules/order/order-frames'
import type { SoundMessage } from './known-order'

const MINUTE = 60_000
/** By how often an order has failed in a row; the last pause stays. */
const PAUSES = [1, 5, 15, 30].map((minutes) => minutes * MINUTE)
/** One that has not come again by then comes no more: the cloud has given it to somebody else. */
const LONGEST_ABSENCE_MS = 60 * MINUTE

interface Failure {
  message: SoundMessage
  /** in a row */
  times: number
  latestAt: number
  /** it has come anew since */
  isReplaced?: true
}

/** Sees to it that orders whose intake failed are asked for again, as long as they go on failing. */
export class FailedIntakes {
  private readonly failures = new Map<string, Failure>()
  private timer: NodeJS.Timeout | undefined
  private dueAt = Infinity

  constructor(private readonly askAgain: () => void) {}

  /** Those that the cloud still counts on, as far as anybody can tell. */
  get messages() {
    for (const [name, { latestAt }] of this.failures) {
      if (performance.now() - latestAt > LONGEST_ABSENCE_MS) this.failures.delete(name)
    }
    const failures = [...this.failures.values()]
    return failures.filter(({ isReplaced }) => !isReplaced).map(({ message }) => message)
  }

  noteFailure(message: SoundMessage) {
    const name = nameOf(message)
    const { times } = this.failures.get(name) ?? { times: 0 }
    this.failures.set(name, { message, times: times + 1, latestAt: performance.now() })
    const pause = PAUSES[Math.min(times, PAUSES.length - 1)] ?? MINUTE
    // One question brings all of them.
    if (performance.now() + pause < this.dueAt) this.askAfter(pause)
  }

  noteSuccess(message: SoundMessage) {
    this.failures.delete(nameOf(message))
  }

  /** What is taken back does not come again. What is pushed anew does, but goes on failing where it was. */
  forget(newer: OrderFrame) {
    for (const [name, failure] of this.failures) {
      const order = { ...failure.message }
      if (isWithdrawnBy(order, newer)) this.failures.delete(name)
      else if (isReplacedBy(order, newer)) failure.isReplaced = true
    }
  }

  stop() {
    clearTimeout(this.timer)
    this.dueAt = -Infinity
  }

  private askAfter(pause: number) {
    clearTimeout(this.timer)
    this.dueAt = performance.now() + pause
    this.timer = setTimeout(() => {
      this.dueAt = Infinity
      this.askAgain()
    }, pause).unref()
  }
}

const nameOf = ({ type, order_id, order_data }: SoundMessage) =>
  [type, order_id, order_data.group_id].join()
