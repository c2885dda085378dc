import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shellState } from '../shell-state'
import type { TerminalSocketClient } from '../terminal-socket-client'
import { device, openShop, type Shop } from './test-link'

let shop: Shop
let client: TerminalSocketClient
beforeEach(async () => {
  shop = await openShop({ clockStands: true })
  client = shop.startLink()
})
afterEach(() => shop.close())

test('a burst of changes gives the page one list, also when the link ends before it is due', async () => {
  for (let change = 0; change < 10; change++) {
    client.notifyQueueUpdate()
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(shop.heard('queue-file-changed')).toEqual([])
  await vi.advanceTimersByTimeAsync(150)
  expect(shop.heard('auto-print-queue-updated')).toMatchObject([{ queue: [] }])
  client.notifyQueueUpdate()
  client.disconnect()
  await vi.advanceTimersByTimeAsync(1000)
  expect(shop.heard('queue-file-changed')).toHaveLength(2)
})

test.each([
  ['a paused queue', { getQueueStatus: () => ({ isPaused: true }) }, 0],
  ['a broken queue', {}, 1],
  ['no queue yet', null, 1],
])('%s is not woken', async (_, handler, told) => {
  shellState.autoPrintQueueHandler = handler as typeof shellState.autoPrintQueueHandler
  client.triggerAutoPrintQueueProcessing()
  client.triggerAutoPrintQueueProcessing()
  await nextTurn()
  expect(shop.heard('trigger-queue-processing')).toHaveLength(told)
  expect(shop.heard('printers are woken')).toEqual([])
})

test('the page hears of answers and of the store itself', async () => {
  await shop.hear('frame registration_success')
  const { cloud } = shop
  const data = { order_id: 5, order_status: 30, order_status_text: '待打印' }
  cloud.push(device, { type: 'update_order_item_status_response', success: true, data })
  cloud.push(device, { type: 'update_order_item_status_response', success: true, data: {} })
  const code = { order_id: 5, has_pickup_code: true }
  cloud.push(device, { type: 'check_pickup_code_status_response', success: true })
  cloud.push(device, { type: 'check_pickup_code_status_response', success: true, data: code })
  cloud.openShop(device, false, '已打烊')
  expect(await shop.hear('store-status-changed')).toMatchObject({
    is_open: false,
    reason: '已打烊',
  })
  expect(shop.heard('order-status-updated')).toEqual([data])
  expect(shop.heard('pickup-code-status-checked')).toEqual([code])
})
