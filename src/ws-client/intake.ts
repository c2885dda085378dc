import type { OfflineMessage } from '../modules/order/message-list'
import type { SoundMessage } from './known-order'

/**
 * Withdrawn: the cloud has taken the order back. Replaced: it has pushed the order anew, and a receipt would stand
 * for the new push. Dropped: it still counts on somebody to take it in.
 */
type Stop = 'withdrawn' | 'replaced' | 'dropped'

/** An order on its way into the queue. Until it is there, nobody can take it out: it has to stop by itself. */
export class Intake {
  private state: Stop | undefined
  readonly stopped: Promise<undefined>
  private tell = (_: undefined) => {}

  constructor(
    readonly message: SoundMessage,
    /** over which it came */
    readonly link: unknown,
    /** as it is kept among the missed messages */
    readonly own?: OfflineMessage,
  ) {
    this.stopped = new Promise((resolve) => {
      this.tell = resolve
    })
  }

  /** To be asked after every wait. */
  is(state: Stop) {
    return this.state === state
  }

  get isStopped() {
    return this.state !== undefined
  }

  stop(how: Stop) {
    this.state = how
    this.tell(undefined)
  }
}
