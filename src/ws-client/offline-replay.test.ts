import fs from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getUnifiedQueueManager } from '../modules/unified-queue-manager'
import { device, openShop, type Shop } from './test-link'

let shop: Shop
let cloud: Shop['cloud']
beforeEach(async () => {
  shop = await openShop()
  cloud = shop.cloud
})
afterEach(() => shop.close())

const MINUTE = 60_000
const store = getUnifiedQueueManager()
const receipt = () => cloud.awaitFrame('update_order_item_status')
const queuedOrders = () => store.queue.map((task) => task.order_id)

test('a new program asks for what it missed, and announces orders only from then on', async () => {
  cloud.push(device, { type: 'reprint_receive', order_id: 1 })
  const { order_id } = cloud.pushOrder(device)
  const client = shop.startLink()
  await shop.hear('frame registration_success')
  await vi.advanceTimersByTimeAsync(1000)
  expect(client.isAppStartingUp).toBe(true)
  cloud.changeOrder(order_id, 'again')
  await receipt()
  await shop.hear('order is through')
  expect(shop.heard('new-order-received')).toEqual([])

  await vi.advanceTimersByTimeAsync(10_000)
  await cloud.awaitFrame('request_offline_messages')
  expect(await shop.hear('pop-up')).toBe('new order')
  expect(await shop.hear('pop-up')).toBe('收到重打任务')
  expect(client.isAppStartingUp).toBe(false)
  cloud.pushOrder(device)
  await shop.hear('new-order-received')
  expect(cloud.notes).toEqual([])
})

test('after days away everything comes by itself', async () => {
  await shop.linkUp()
  cloud.answer('/ws', { status: 502 })
  cloud.cutLink()
  await shop.hear('connection-lost')
  const wanted = cloud.pushOrder(device)
  const cancelled = cloud.pushOrder(device)
  vi.setSystemTime(Date.now() + 3 * 24 * 60 * MINUTE)
  cloud.changeOrder(cancelled.order_id, 'cancel')
  cloud.answer('/ws')
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  await receipt()
  const told = [await shop.hear('pop-up'), await shop.hear('pop-up')]
  expect(new Set(told)).toEqual(new Set(['new order', '取消订单通知']))
  expect(queuedOrders()).toEqual([wanted.order_id])
  expect(cloud.notes).toEqual([])
})

test('of an order that comes with its cancellation only the receipt is confirmed', async () => {
  const client = await shop.linkUp()
  cloud.answer('/ws/new_print_order', { hang: true, times: 1 })
  const { order_id, frames } = cloud.pushOrder(device)
  const notice = { type: 'cancel_print_order', order_id, timestamp: 'later' }
  const answer = { type: 'offline_messages_response', messages: [...frames, notice] }
  client.handleMessage(JSON.stringify(answer))
  await receipt()
  expect(await shop.hear('pop-up')).toBe('取消订单通知')
  expect(queuedOrders()).toEqual([])
  expect(cloud.requests.map(({ path }) => path)).toEqual(['/ws'])
})

test('an order whose receipt was lost is confirmed again by the next program, not printed again', async () => {
  const before = await shop.linkUp()
  // The frame is swallowed on its way.
  vi.spyOn(before, 'sendOrderReceivedConfirmation').mockReturnValue()
  const { order_id } = cloud.pushOrder(device)
  await shop.hear('order is through')
  before.disconnect()
  await shop.linkUp()
  await receipt()
  expect(queuedOrders()).toEqual([order_id])
})

test('an order whose first write failed prints when it is asked for again', async () => {
  const client = await shop.linkUp()
  vi.spyOn(fs.promises, 'writeFile').mockRejectedValueOnce(new Error('the disk is full'))
  cloud.pushOrder(device)
  await shop.hear('order failed')
  expect(shop.heard('printers are woken')).toEqual([])
  client.requestOfflineMessages()
  await receipt()
  expect(shop.heard('printers are woken')).toHaveLength(1)
})

test('a receipt that could not be sent follows when the link is back', async () => {
  const client = await shop.linkUp()
  cloud.answer('/files/*', { hang: true })
  const { order_id } = cloud.pushOrder(device)
  await cloud.awaitRequest(`/files/${order_id}/1/document.pdf`)
  cloud.cutLink()
  await shop.hear('connection-lost')
  cloud.answer('/files/*')
  await shop.hear('order is through')
  expect(client.pendingConfirmations).toMatchObject([{ orderId: order_id }])
  await vi.advanceTimersByTimeAsync(6000)
  await receipt()
  expect(queuedOrders()).toEqual([order_id])
})

test('a frame that breaks off ends the link, and comes whole with the next one', async () => {
  await shop.linkUp()
  cloud.answer('/ws/new_print_order', { transfer: 'cut', times: 1 })
  const { order_id } = cloud.pushOrder(device)
  await shop.hear('connection-lost')
  await vi.advanceTimersByTimeAsync(6000)
  await receipt()
  expect(queuedOrders()).toEqual([order_id])
})

test('an order on its way stops with its client, and the next one takes it in', async () => {
  const before = await shop.linkUp()
  cloud.answer('/files/*', { hang: true })
  const { order_id } = cloud.pushOrder(device)
  await cloud.awaitRequest(`/files/${order_id}/1/document.pdf`)
  before.disconnect()
  expect(await shop.hear('order failed')).toBe('the intake was broken off')
  cloud.answer('/files/*')
  await shop.linkUp()
  await receipt()
  expect(queuedOrders()).toEqual([order_id])
  expect(shop.heard('pop-up')).toEqual(['new order'])
})

test('an order may have been pushed anew until the link has told what was missed, or for a minute', async () => {
  cloud.answer('/ws/offline_messages_response', { hang: true })
  const client = shop.startLink()
  const failed = { id: 'failed', order_id: 7 }
  const mayBe = () => client.mayBePushedAnew(failed)
  expect(mayBe()).toBe(true)
  await shop.hear('frame registration_success')
  expect(mayBe()).toBe(true)
  const later = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + MINUTE)
  expect(mayBe()).toBe(false)
  later.mockRestore()
  expect(mayBe()).toBe(true)

  cloud.answer('/ws/offline_messages_response')
  client.requestOfflineMessages()
  await shop.hear('frame offline_messages_response')
  cloud.answer('/files/*', { hang: true })
  const { order_id } = cloud.pushOrder(device)
  await cloud.awaitRequest(`/files/${order_id}/1/document.pdf`)
  expect([mayBe(), client.mayBePushedAnew({ id: 'a', order_id })]).toEqual([false, true])
  cloud.answer('/files/*')
  await receipt()
  client.offlineMessages.add({ type: 'cancel_print_order', order_id: 7 })
  expect(mayBe()).toBe(true)
  await client.processOfflineMessages()
  expect(mayBe()).toBe(false)
  cloud.answer('/ws', { status: 502 })
  cloud.cutLink()
  await shop.hear('connection-lost')
  expect(mayBe()).toBe(true)
})

test('a part of an order that does not come holds up no report about another one', async () => {
  const client = await shop.linkUp()
  client.offlineMessages.add({ type: 'new_print_order', order_id: 7, order_data: { group_id: 2 } })
  const mayBe = (group_id: number) =>
    client.mayBePushedAnew({ id: 'failed', order_id: 7, group_id })
  expect([mayBe(1), mayBe(2)]).toEqual([false, true])
})

test('for a shop that starts anew, orders on their way and missed ones are dropped unconfirmed', async () => {
  const client = await shop.linkUp()
  cloud.answer('/files/*', { hang: true })
  const { order_id } = cloud.pushOrder(device)
  await cloud.awaitRequest(`/files/${order_id}/1/document.pdf`)
  client.offlineMessages.add({ type: 'new_print_order', order_id: 5 })
  client.forgetOrders()
  await shop.hear('order failed')
  cloud.answer('/files/*')
  await client.processOfflineMessages()
  expect(queuedOrders()).toEqual([])
  expect(cloud.frames.map(({ frame }) => frame.type)).not.toContain('update_order_item_status')
})
