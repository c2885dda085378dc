import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getUnifiedQueueManager } from '../modules/unified-queue-manager'
import { shellState } from '../shell-state'
import type { TerminalSocketClient } from '../terminal-socket-client'
import { device, openShop, type Shop } from './test-link'

let shop: Shop
let cloud: Shop['cloud']
let client: TerminalSocketClient
beforeEach(async () => {
  shop = await openShop()
  cloud = shop.cloud
  client = await shop.linkUp()
})
afterEach(() => shop.close())

const store = getUnifiedQueueManager()
const receipt = () => cloud.awaitFrame('update_order_item_status')

/** An order in the queue. */
async function takeOrder() {
  const { order_id } = cloud.pushOrder(device)
  await shop.hear('order is through')
  await shop.hear('pop-up')
  return order_id
}

test.each(['cancel', 'complete'] as const)(
  'an order that is to %s while its files download never comes into the queue, but is confirmed',
  async (action) => {
    cloud.answer('/files/*', { hang: true })
    const { order_id } = cloud.pushOrder(device)
    await cloud.awaitRequest(`/files/${order_id}/1/document.pdf`)
    cloud.changeOrder(order_id, action)
    await receipt()
    await shop.hear('order is through')
    cloud.answer('/files/*')
    expect(await shop.hear('pop-up')).toBe(
      { cancel: '取消订单通知', complete: '订单完成通知' }[action],
    )
    await vi.advanceTimersByTimeAsync(1000)
    expect(store.queue).toEqual([])
    expect(shop.heard('pop-up')).toHaveLength(1)
  },
)

test('a reprint that goes to another terminal while its files download does not print here', async () => {
  cloud.answer('/files/*', { hang: true })
  const { order_id } = cloud.pushOrder(device)
  await cloud.awaitRequest(`/files/${order_id}/1/document.pdf`)
  cloud.changeOrder(order_id, 'withdraw-reprint')
  await shop.hear('order is through')
  cloud.answer('/files/*')
  await vi.advanceTimersByTimeAsync(1000)
  expect(store.queue).toEqual([])
})

test('a cancelled order is gone, told once, and prints when it is pushed again', async () => {
  const order_id = await takeOrder()
  cloud.changeOrder(order_id, 'again')
  await shop.hear('order is through')
  cloud.changeOrder(order_id, 'cancel')
  expect(await shop.hear('cancel-order-processed')).toMatchObject({ order_id, removed_count: 1 })
  expect(store.queue).toEqual([])
  // The server tells it once more with the missed messages, at another time.
  client.requestOfflineMessages()
  await shop.hear('frame offline_messages_response')
  cloud.changeOrder(order_id, 'again')
  await shop.hear('order is through')
  expect(store.queue).toMatchObject([{ order_id }])
  expect(shop.heard('pop-up')).toEqual(['new order', '订单已取消', 'new order'])
})

test.each([false, true])(
  'an old cancellation that waited here spares the push that came after it; its files come at once: %s',
  async (comesAtOnce) => {
    const order_id = await takeOrder()
    cloud.changeOrder(order_id, 'again')
    await shop.hear('order is through')
    await store.archive({ id: 'old', order_id }, 'failed')
    client.offlineMessages.add({ type: 'cancel_print_order', order_id })
    if (!comesAtOnce) cloud.answer('/files/*', { hang: true })
    cloud.changeOrder(order_id, 'again')
    if (comesAtOnce) await shop.hear('order is through')
    else await vi.waitFor(() => expect(client._intakes.size).toBe(1))
    await client.processOfflineMessages()
    cloud.answer('/files/*')
    if (!comesAtOnce) await shop.hear('order is through')
    expect(await shop.hear('cancel-order-processed')).toMatchObject({ removed_count: 2 })
    expect(store.queue).toMatchObject([{ order_id }])
  },
)

test('the next client knows which notices were handled a moment before', () => {
  client.cancelDedup.mark('5', 'S5')
  client.completeDedup.mark('6', 'S6')
  client.disconnect()
  const { cancelDedup, completeDedup } = shop.startLink()
  expect([cancelDedup.isProcessed('5', ''), completeDedup.isProcessed('', 'S6')]).toEqual([
    true,
    true,
  ])
})

test('what the store completes moves to the successful records, newest first and dated', async () => {
  const order_id = await takeOrder()
  const failedBefore = { id: 'old', order_id, archivedAt: '2020-01-01T00:00:00.000Z' }
  await store.archive({ id: 'other' }, 'success')
  await store.archive(failedBefore, 'failed')
  cloud.changeOrder(order_id, 'complete')
  expect(await shop.hear('complete-order-processed')).toMatchObject({ order_id, moved_count: 2 })
  const { success, failed } = store.getRecords()
  const completion = { order_id, status: 'completed', completed_reason: 'store_complete' }
  expect(success).toMatchObject([completion, completion, { id: 'other' }])
  for (const entry of success)
    expect(Date.now() - Date.parse(entry.archivedAt)).toBeLessThan(60_000)
  expect([...store.queue, ...failed]).toEqual([])
})

test('a reprint prints once, however often it comes, and only until it is withdrawn', async () => {
  const order_id = await takeOrder()
  const [task = { id: '' }] = store.queue
  await store.archive({ ...task, status: 'completed' }, 'success')
  cloud.changeOrder(order_id, 'reprint')
  await shop.hear('order is through')
  const [reprint = { id: '' }] = store.queue
  expect(reprint).toMatchObject({ order_id, is_reprint: true })
  await store.archive({ ...reprint, status: 'completed' }, 'success')
  cloud.changeOrder(order_id, 'again')
  await shop.hear('order is through')
  expect(store.queue).toEqual([])

  cloud.changeOrder(order_id, 'reprint')
  await shop.hear('order is through')
  expect(store.queue).toHaveLength(1)
  cloud.changeOrder(order_id, 'withdraw-reprint')
  await shop.hear('print-queue-updated')
  await vi.waitFor(() => expect(store.queue).toEqual([]))
  expect(cloud.notes).toEqual([])
})

test('an order that is printing, or has only its reports left, does not stand for its reprint', async () => {
  const order_id = await takeOrder()
  const [task = { id: '' }] = store.queue
  const handler = shellState.autoPrintQueueHandler ?? expect.fail('nobody prints')
  vi.spyOn(handler, '_isTaskBeingExecuted').mockReturnValue(true)
  const first = cloud.store.orders[0]?.message ?? expect.fail('the cloud knows no order')
  cloud.changeOrder(order_id, 'reprint')
  await vi.waitFor(() => expect(client._intakes.size).toBe(1), 60_000)
  // Sent again as it came first, the order is confirmed, and the reprint goes on waiting.
  cloud.push(device, { ...first, timestamp: 'later' })
  await shop.hear('order is through')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(store.queue).toMatchObject([{ id: task.id }])

  await store.archive({ ...task, status: 'failed' }, 'failed')
  await shop.hear('order is through')
  const reprint = { order_id, is_reprint: true }
  expect(store.queue).toMatchObject([reprint])
  expect(store.getRecords().failed).toMatchObject([{ id: task.id, isReplaced: true }])
  for (const item of store.queue[0]?.items ?? []) item.status = 'completed'
  await vi.advanceTimersByTimeAsync(1000)
  cloud.changeOrder(order_id, 'reprint')
  await shop.hear('order is through')
  expect(store.queue).toMatchObject([reprint, reprint])
})
