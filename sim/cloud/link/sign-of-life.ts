import type { WebSocket } from 'ws'
import { parseFrame } from './read-frame'

/** True as soon as the terminal answers a heartbeat; false when its link ends or the patience does. */
export function signOfLife(link: WebSocket, patience: number): Promise<boolean> {
  return new Promise((resolve) => {
    const decide = (isAlive: boolean) => {
      clearTimeout(timer)
      link.off('message', listen).off('close', hearEnd)
      resolve(isAlive)
    }
    const listen = (data: unknown) => {
      if (parseFrame(String(data))?.type === 'heartbeat_response') decide(true)
    }
    const hearEnd = () => decide(false)
    const timer = setTimeout(hearEnd, patience).unref()
    link.on('message', listen).on('close', hearEnd)
  })
}
