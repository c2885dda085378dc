import type { ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import type { Reply } from './replies'

/**
 * What goes wrong while an answer's body travels: nothing of it arrives, though the work is done; it trickles
 * in; the connection breaks in the middle; the second half comes only when the address is well again; fewer
 * or more bytes come than announced; none are announced.
 */
export type Transfer = 'lost' | 'slow' | 'cut' | 'stalled' | 'too-short' | 'too-long' | 'no-length'

const PIECES = 20

export interface Way {
  transfer?: Transfer
  /** milliseconds between the pieces of a slow one */
  pace?: number
  /** waits until the address is well again */
  healed?(): Promise<unknown>
}

/** By how much the announced length differs from the true one. */
const announced: Partial<Record<Transfer, number>> = { 'too-short': 1, 'too-long': -1 }

export async function deliver(
  response: ServerResponse,
  { status, type, body, headers }: Reply,
  { transfer, pace = 250, healed }: Way = {},
) {
  if (transfer === 'lost') return void response.destroy()
  const bytes = typeof body === 'string' ? Buffer.from(body) : body
  const length = bytes.length + (announced[transfer ?? 'slow'] ?? 0)
  response.writeHead(status, {
    'Content-Type': type,
    ...(transfer === 'no-length' ? {} : { 'Content-Length': Math.max(0, length) }),
    // A wrong length leaves a connection that nobody can use again.
    ...(length === bytes.length ? {} : { Connection: 'close' }),
    ...headers,
  })

  const half = Math.floor(bytes.length / 2)
  if (transfer === 'cut') {
    response.write(bytes.subarray(0, half), () => response.destroy())
  } else if (transfer === 'stalled') {
    response.write(bytes.subarray(0, half))
    await healed?.()
    response.end(bytes.subarray(half))
  } else if (transfer === 'slow') {
    const size = Math.ceil(bytes.length / PIECES) || 1
    for (let start = 0; start < bytes.length && !response.destroyed; start += size) {
      response.write(bytes.subarray(start, start + size))
      await wait(pace, undefined, { ref: false })
    }
    response.end()
  } else response.end(bytes)
}
