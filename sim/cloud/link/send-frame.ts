import type { WebSocket } from 'ws'
import type { Fault } from '../faults'
import type { Frame } from '../shop'

/** Sends a frame with what an operator broke about its type; false when it does not arrive whole. */
export function sendFrame(link: WebSocket, frame: Frame, fault: Fault = {}): boolean {
  const text = JSON.stringify(fault.body ?? frame)
  if (fault.hang) return false
  if (fault.garbage) {
    link.send(text.slice(0, text.length / 2))
    return false
  }
  if (fault.transfer === 'cut') {
    link.send(text.slice(0, text.length / 2), { fin: false }, () => link.terminate())
    return false
  }
  if (fault.delay) setTimeout(() => link.send(text), fault.delay).unref()
  else link.send(text)
  return true
}
