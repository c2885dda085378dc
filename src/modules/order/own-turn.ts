import { setImmediate as nextTurn } from 'node:timers/promises'

let latest: Promise<unknown> = Promise.resolve()

/**
 * Completes in a turn of the event loop that no other caller gets. Hundreds of missed orders can come at
 * once, and the program must answer its operator in between.
 */
export function ownTurn(): Promise<unknown> {
  latest = latest.then(() => nextTurn())
  return latest
}
