import { getOrderAbandon } from '../../modules/order/order-abandon'
import { shellState } from '../../shell-state'

/** Before it returns: the program may be ended the next moment, whatever it is doing. */
export function saveOrdersAtOnce() {
  // The notices first: a removed task must not be gone without its own.
  getOrderAbandon().saveAtOnce()
  shellState.unifiedQueueManager?.saveAtOnce()
}
