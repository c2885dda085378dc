import { setImmediate as nextTurn } from 'node:timers/promises'
import { beforeEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { confirmations } from './confirmations'

let received: number[]
let client: Client
const connect = () => {
  const send = (text: string) => void received.push(JSON.parse(text).order_item_id)
  client.ws = { readyState: WebSocket.OPEN, send } as unknown as WebSocket
}
beforeEach(() => {
  received = []
  const list = { pendingConfirmations: [], maxPendingConfirmations: 100 }
  client = { ...confirmations, ...list, isConnected: true } as unknown as Client
  connect()
})

const ids = Array.from({ length: 1000 }, (_, index) => index + 1)
const order = { items: ids.map((order_item_id) => ({ order_item_id })) }

test('an order of a thousand items leaves others their turn, and each is confirmed once', async () => {
  client.sendOrderReceivedConfirmation(7, order)
  expect(received.length).toBeLessThan(ids.length)
  // The server has not heard of all of them yet, and sends the order again.
  client.sendOrderReceivedConfirmation(7, order)
  while (received.length < ids.length) await nextTurn()
  await nextTurn()
  expect(received).toEqual(ids)
})

test('what a link did not take whole waits for the next one', async () => {
  client.sendOrderReceivedConfirmation(7, order)
  connect()
  while (!client.pendingConfirmations.length) await nextTurn()
  received = []
  client.processPendingConfirmations()
  while (received.length < ids.length) await nextTurn()
  expect(received).toEqual(ids)
})
