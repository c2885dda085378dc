/*
 * Plays a terminal against a simulated cloud: it opens a WebSocket, registers a fixed device and
 * hands out the frames that arrive in their order, and it offers small helpers for JSON calls over
 * HTTP. Confirming an item or asking for missed messages sends a frame and takes the next one in
 * the queue as its answer, so frames that came earlier must have been taken first.
 */
import { once } from 'node:events'
import { type ClientOptions, WebSocket } from 'ws'
import type { Cloud } from './contract'
import type { Frame } from './shop'

export const device = 'a'.repeat(64)

const isoNow = () => new Date().toISOString()

/** A terminal's end of the order link: sends frames, gives what arrives one by one. */
export async function linkTerminal(cloud: Cloud, options?: ClientOptions) {
  const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`, options)
  const arrived: Frame[] = []
  socket.on('message', (data) => {
    arrived.push(JSON.parse(String(data)))
    socket.emit('frame')
  })
  const closed = new Promise<number>((resolve) => socket.once('close', resolve))
  // An error event that nobody hears would throw; a failure before the opening still rejects the
  // wait below.
  socket.on('error', () => {})
  await once(socket, 'open')

  const send = (frame: Frame) => socket.send(JSON.stringify(frame))
  async function next() {
    // One call at a time: two waiting together wake on the same frame, and the second gets
    // undefined.
    if (!arrived.length) await once(socket, 'frame')
    return arrived.shift() as Frame
  }
  send({ type: 'register_electron_client', device_unique_id: device })
  const registration = await next()

  return {
    socket,
    closed,
    registration,
    send,
    next,
    /** confirms an item and gives the answer */
    async confirm(order_id: unknown, order_item_id: unknown, changes: object = {}) {
      send({
        type: 'update_order_item_status',
        order_item_id,
        order_id,
        status: 'received',
        error_message: null,
        error_type: null,
        retry_count: 0,
        timestamp: Date.now(),
        ...changes,
      })
      return next()
    },
    async missedMessages() {
      const timestamp = isoNow()
      send({
        type: 'request_offline_messages',
        device_unique_id: device,
        last_message_id: null,
        timestamp,
      })
      return (await next()).messages as Frame[]
    },
  }
}

export const post = (
  cloud: Cloud,
  address: string,
  body: unknown,
  headers: Record<string, string> = {},
) =>
  fetch(cloud.url + address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  })

export const dataOf = async (response: Response) => (await response.json()).data
