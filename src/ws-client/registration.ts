import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { Frame } from './types'

const LOOK_EVERY_MS = 500
const MOST_LOOKS = 21

/**
 * Only now can the server tell what it kept for this terminal. A first registration waits for the start to
 * end, but not for ever: often only the answer to this very question ends it.
 */
export function onRegistration(client: Client, { is_reconnect }: Frame): void {
  const catchUp = () => {
    void client.processOfflineMessages()
    client.requestOfflineMessages()
  }
  if (is_reconnect === true) {
    catchUp()
    return
  }
  let looks = 0
  const timer = setInterval(() => {
    looks++
    if (client.isAppStartingUp && looks < MOST_LOOKS) return
    clearInterval(timer)
    catchUp()
  }, LOOK_EVERY_MS).unref()
}
