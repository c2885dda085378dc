/*
 * Runs the link client against a simulated cloud and checks how it connects, retries, keeps its
 * heartbeat and ends. Before each test a new shop is opened with a standing clock, so timers fire
 * only as wind moves it on. A test sets how the cloud answers, starts the link, winds the time
 * forward and then looks at the events the shop heard and the frames the cloud received. The order
 * matters: answers and spies must be in place before the time in which they are needed goes by.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { getLocalLogger } from '../modules/base/local-logger'
import { getOrderAbandon } from '../modules/order/order-abandon'
import { device, openShop, type Shop } from './test-link'

let shop: Shop
let cloud: Shop['cloud']
beforeEach(async () => {
  shop = await openShop({ clockStands: true })
  cloud = shop.cloud
})
afterEach(() => shop.close())

const SECOND = 1000
/**
 * The async variant lets promise callbacks run between timers; without it a retry that awaits
 * something would not get to its next timer.
 */
const wind = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * SECOND)
const sent = () => cloud.frames.filter(({ from }) => from === 'terminal').map(({ frame }) => frame)

test('a server that is away is tried again for ever, and asked for what was missed', async () => {
  // The pauses are exact only with a fixed random number.
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  const log = vi.spyOn(getLocalLogger(), 'info')
  const flush = vi.spyOn(getOrderAbandon(), 'flushPending')
  cloud.answer('/ws', { status: 502 })
  const client = shop.startLink()
  client.onReconnected = vi.fn()
  const connect = vi.spyOn(client, 'connect')
  // Each pause is one and a half times the last, from 5 s up to a limit of 60: after 56.95 the
  // next would be 85.4, so it stays at 60.
  const pauses = [5, 7.5, 11.25, 16.875, 25.3125, 37.96875, 56.953125, 60, 60]
  for (const [index, pause] of pauses.entries()) {
    expect(await shop.hear('connection-lost')).toMatchObject({ reconnectAttempts: index + 1 })
    // The server must be back before the last pause ends, so that the ninth retry succeeds.
    if (index === pauses.length - 1) cloud.answer('/ws')
    await wind(pause - 0.1)
    // The spy was set after the start, so the first connect is not counted: in round 0 no call is
    // expected until the full 5 s are over.
    expect(connect).toHaveBeenCalledTimes(index)
    await wind(0.1)
  }
  await cloud.awaitFrame('trigger_offline_push')
  expect(sent()).toMatchObject([
    { type: 'register_electron_client', device_unique_id: device },
    { type: 'trigger_offline_push', device_unique_id: device, terminal_id: 0 },
  ])
  expect(shop.heard('connection-restored')).toHaveLength(1)
  // Nine losses in a row leave only five entries in the log.
  expect(log.mock.calls.map(([action]) => action)).toEqual([
    ...Array(5).fill('ws_disconnected'),
    'ws_reconnected',
  ])
  expect(flush).toHaveBeenCalledOnce()
  expect(client.onReconnected).toHaveBeenCalledOnce()
  expect(client.reconnectAttempts).toBe(0)
  expect(cloud.notes).toEqual([])
})

test('the first link names the program, and sends what waits since an earlier run', async () => {
  const flush = vi.spyOn(getOrderAbandon(), 'flushPending')
  shop.startLink()
  const { headers } = await cloud.awaitRequest('/ws')
  expect(headers).toMatchObject({
    'user-agent': 'Electron-Print-Client',
    origin: 'http://127.0.0.1',
  })
  expect(headers).not.toHaveProperty('sec-websocket-extensions')
  await shop.hear('connection-restored')
  expect(flush).toHaveBeenCalledOnce()
})

test('a link lives as long as its heartbeats are answered', async () => {
  const client = shop.startLink()
  await shop.hear('frame registration_success')
  for (let minute = 0; minute < 5; minute++) {
    await wind(60)
    await shop.hear('frame heartbeat_response')
  }
  expect(client.isConnected).toBe(true)
})

test('a link that is dead without a word, as after a sleep, is found out and replaced', async () => {
  const server = new WebSocketServer({ port: 0 })
  await once(server, 'listening')
  process.env.WEBSOCKET_URL = `ws://localhost:${(server.address() as AddressInfo).port}/ws`
  const link = once(server, 'connection')
  const client = shop.startLink()
  const [socket] = await link
  // A paused socket reads nothing, so it answers neither heartbeats nor the closing handshake, and
  // the client sees no error.
  socket.pause()
  await shop.hear('connection-restored')
  await wind(60 + 149)
  expect(client.ws?.readyState).toBe(WebSocket.OPEN)
  // Second 210 is the limit: the client starts to close, and as no answer comes, the loss is
  // reported with 1006 within two more seconds.
  await wind(1)
  expect(client.ws?.readyState).toBe(WebSocket.CLOSING)
  await wind(2)
  expect(await shop.hear('connection-lost')).toMatchObject({ code: 1006 })
  const next = once(server, 'connection')
  // The random number is not fixed here, so six seconds leave some room around a first pause of
  // five.
  await wind(6)
  await next
  server.close()
})

test('a server that takes the call but never answers is given up after a minute', async () => {
  cloud.answer('/ws', { hang: true })
  const client = shop.startLink()
  await cloud.awaitRequest('/ws')
  await wind(59.9)
  expect(client.ws?.readyState).toBe(WebSocket.CONNECTING)
  await wind(0.1)
  expect(await shop.hear('connection-lost')).toMatchObject({ code: 1006, reconnectAttempts: 1 })
  cloud.answer('/ws')
  await wind(6)
  await shop.hear('connection-restored')
})

test('a sign of life from the server resets the count, its last question does not', async () => {
  const client = shop.startLink()
  await shop.hear('frame registration_success')
  cloud.answer('/ws/heartbeat_response', { hang: true })
  await wind(60 + 90)
  expect(client.heartbeatTimeouts).toBe(1)
  expect(await cloud.checkHeartbeat(device)).toBe(true)
  expect(client.heartbeatTimeouts).toBe(1)
  cloud.push(device, { type: 'heartbeat' })
  await shop.hear('frame heartbeat')
  expect(client.heartbeatTimeouts).toBe(0)
  // This reaches second 250, past the 210 at which a silent link is closed, so the link lives only
  // because the count went back to 0.
  await wind(100)
  expect(client.isConnected).toBe(true)
})

test('an order too large for the link comes with the next one', async () => {
  shop.startLink()
  await shop.hear('frame registration_success')
  const { order_id } = cloud.pushOrder(device, { kind: 'large' })
  expect(await shop.hear('connection-lost')).toMatchObject({ reconnectAttempts: 1 })
  await wind(6)
  await shop.hear('frame new_print_order')
  expect(cloud.notes).toEqual([])
  expect(order_id).toBeTruthy()
})

test.each([
  ['open', async () => void (await shop.hear('frame registration_success'))],
  ['connecting', async () => {}],
  ['waiting for the next try', async () => void (await shop.hear('connection-lost'))],
])('a link that is %s can be ended for good', async (state, reach) => {
  if (state === 'waiting for the next try') cloud.answer('/ws', { status: 502 })
  const client = shop.startLink()
  await reach()
  const connect = vi.spyOn(client, 'connect')
  // Listen before disconnect, or the event could be missed. While waiting for the next try the
  // socket has already closed and this promise would never resolve, so it is not awaited then.
  const closed = new Promise((resolve) => client.ws?.on('close', resolve))
  client.disconnect()
  if (state !== 'waiting for the next try') await closed
  // Twice the longest pause, so a retry that was still planned would show.
  await wind(120)
  expect(connect).not.toHaveBeenCalled()
  expect(client.isConnected).toBe(false)
})

test('a replaced socket stays silent, and counts as lost', async () => {
  const client = shop.startLink()
  client.connect()
  await shop.hear('frame registration_success')
  // The first replacement hits a socket that is still connecting, this one a socket that is open;
  // neither may report a loss.
  client.connect()
  await cloud.awaitFrame('trigger_offline_push')
  expect(shop.heard('connection-lost')).toEqual([])
})

test('an address that is none is tried again', async () => {
  // The WebSocket constructor throws on such a string, so no close event comes that could start
  // the retry.
  process.env.WEBSOCKET_URL = 'the order server'
  const client = shop.startLink()
  const connect = vi.spyOn(client, 'connect')
  await wind(6)
  // The pauses of 5 and 7.5 s end within these 15 s, the third only after 23.75, hence exactly two
  // calls.
  await wind(9)
  expect(connect).toHaveBeenCalledTimes(2)
})

test('the last hundred receipts wait for the link, each order once', () => {
  const client = shop.startLink()
  for (let order = 1; order <= 101; order++) client.sendOrderReceivedConfirmation(order, { id: 1 })
  // Order 1 has dropped out as the oldest of 101. Order 2 is now the first, and its new data
  // replaces the old in the same place instead of being added at the end.
  client.sendOrderReceivedConfirmation(2, { id: 2 })
  expect(client.pendingConfirmations).toHaveLength(100)
  expect(client.pendingConfirmations[0]).toEqual({ orderId: 2, orderData: { id: 2 } })
})
