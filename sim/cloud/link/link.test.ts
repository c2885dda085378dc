/*
 * Tests the order link from the terminal's side, over real connections to a cloud started anew for
 * each test, so that notes, orders and mailboxes never carry over. `linkTerminal` registers a
 * terminal and hands back the means to read, send and confirm. Frames are read in the order they
 * arrive, so each test has to take every frame it causes before it expects a later one. Most tests
 * then follow an order through confirmation, loss of the link or a fault set on a frame type.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Cloud, type Frame, startCloud } from '..'
import { readSheets } from '../order-files/read-sheets'
import { type SampleKind, sampleList } from '../orders/samples'
import { dataOf, device, linkTerminal, post } from '../test-terminal'

let cloud: Cloud
beforeEach(async () => {
  cloud = await startCloud()
})
afterEach(() => cloud.stop())

/**
 * Covers several shapes of order: item ids may sit in `items`, in `files` or directly on the data,
 * which is why those members are optional.
 */
interface OrderData {
  group_id: number
  target_printer: string
  order_item_id?: unknown
  file_path?: string
  items?: { order_item_id: unknown }[]
  files?: { url: string; order_item_id: unknown }[]
  pickup_code_url: string
}
const orderIn = (frame: Frame) => frame.order_data as OrderData

test('an order reaches the terminal with its files, is confirmed and reported', async () => {
  const { next, confirm, registration } = await linkTerminal(cloud)
  expect(registration).toMatchObject({ type: 'registration_success', is_reconnect: false })

  cloud.pushOrder(device, { pages: 3 })
  const frame = await next()
  const { files = [], pickup_code_url } = orderIn(frame)
  const bytes = new Uint8Array(await (await fetch(files[0]?.url ?? '')).arrayBuffer())
  // Three pages make three sheets, each compared by its first page: the second is file 1, page 2
  // of 3.
  expect((await readSheets(bytes)).map(({ pages }) => pages[0])).toMatchObject(
    [1, 2, 3].map((page) => ({ order: `${frame.order_id}`, file: 1, page, pages: 3 })),
  )
  expect((await fetch(pickup_code_url)).status).toBe(200)

  const { order_id } = frame
  const order_item_id = files[0]?.order_item_id
  const answer = await confirm(order_id, order_item_id)
  expect(answer).toMatchObject({ success: true, data: { order_id, order_status: 30 } })
  const report = await post(cloud, '/order/order-item/update-status', {
    order_item_id,
    order_id,
    order_sn: null,
    status: 'completed',
    error_message: null,
    error_type: null,
    error_code: null,
    retry_count: 0,
    print_completed_time: new Date().toISOString(),
  })
  expect(await report.json()).toMatchObject({ code: 200, data: { order_status: 40 } })
  // Sent once more, the order is confirmed again, which makes nothing of it undone.
  cloud.changeOrder(order_id as number, 'again')
  expect(await next()).toEqual(frame)
  expect(await confirm(order_id, order_item_id)).toMatchObject({ data: { order_status: 40 } })
  // Refusals leave a note, so an empty list shows that every call and frame on the way was
  // accepted.
  expect(cloud.notes).toEqual([])
})

test('an order for several printers comes in a group for each', async () => {
  const { next } = await linkTerminal(cloud)
  const { order_id, frames } = cloud.pushOrder(device, { kind: 'printers' })
  const groups = [await next(), await next(), await next()]
  expect(groups).toEqual(frames)
  expect(
    groups.map(orderIn).map(({ group_id, target_printer }) => [group_id, target_printer]),
  ).toEqual([
    [1, 'Front Desk Laser'],
    [2, '彩色激光 (二楼)'],
    [3, 'Photo Corner'],
  ])
  // The set has a single member: the groups differ in printer but belong to one order.
  expect(new Set(groups.map((frame) => frame.order_id))).toEqual(new Set([order_id]))
})

test.each(sampleList)(
  '$title: each file can be fetched and each item confirmed',
  async ({ kind }) => {
    const { confirm, next, missedMessages } = await linkTerminal(cloud)
    const { frames } = cloud.pushOrder(device, { kind: kind as SampleKind })
    for (const frame of frames) expect(await next()).toEqual(frame)
    for (const frame of frames) {
      const { items = [], files = [], order_item_id, file_path } = orderIn(frame)
      const addresses = [...files.map(({ url }) => url), file_path].filter(
        (url) => url !== undefined,
      )
      for (const address of addresses) expect((await fetch(address)).status).toBe(200)
      // An item may be named in both lists; the set confirms it once.
      const ids = new Set([...items, ...files].map((entry) => entry.order_item_id))
      // With no ids in the lists, the one on the order data itself is used.
      for (const id of ids.size ? ids : [order_item_id]) {
        expect(await confirm(frame.order_id, id)).toMatchObject({ success: true })
      }
    }
    // Nothing comes again, so the confirmations above covered every item of the order.
    expect(await missedMessages()).toEqual([])
  },
)

test('what a terminal missed comes later: notices once, then orders until confirmed', async () => {
  const before = await linkTerminal(cloud)
  cloud.cutLink()
  // Wait for the end of the link, or the pushes below could still reach the old one.
  await before.closed
  const { order_id } = cloud.pushOrder(device)
  const cancelled = cloud.pushOrder(device)
  cloud.changeOrder(cancelled.order_id, 'cancel')
  // Unlike the cancellation, this frame is not kept for later; the note checked at the end is all
  // that remains of it.
  cloud.push(device, { type: 'heartbeat' })

  const { registration, missedMessages } = await linkTerminal(cloud)
  expect(registration.is_reconnect).toBe(true)
  const order = { type: 'new_print_order', order_id }
  const notice = { type: 'cancel_print_order', order_id: cancelled.order_id }
  // Notices stand before orders although the order was pushed first. The cancelled order itself
  // does not come, only its notice.
  expect(await missedMessages()).toMatchObject([notice, order])
  expect(await missedMessages()).toMatchObject([order])
  expect(cloud.notes).toContain(`heartbeat is lost: ${device} is not linked`)
})

test('a cancellation is told live, at each return and with the next answer, also after a reprint', async () => {
  const { next, missedMessages } = await linkTerminal(cloud)
  const { order_id } = cloud.pushOrder(device)
  await next()
  cloud.changeOrder(order_id, 'cancel')
  // Takes the timestamp out, so that the repeated notice is compared by its other members alone.
  const { timestamp, ...notice } = await next()
  const [repeated] = await missedMessages()
  expect(repeated).toMatchObject(notice)

  cloud.changeOrder(order_id, 'cancel')
  cloud.changeOrder(order_id, 'reprint')
  // The second cancellation gives one frame and the reprint two, hence three reads.
  const types = [(await next()).type, (await next()).type, (await next()).type]
  expect(types).toEqual(['cancel_print_order', 'reprint_receive', 'reprint_order'])
  cloud.cutLink()
  const back = await linkTerminal(cloud)
  back.send({
    type: 'trigger_offline_push',
    device_unique_id: device,
    terminal_id: 0,
    timestamp: new Date().toISOString(),
  })
  const copies = [
    { type: 'cancel_print_order', order_id },
    { type: 'reprint_order', order_id, order_data: { is_reprint: true } },
  ]
  // The trigger brings both copies but uses up neither, so the next answer holds them again. That
  // answer takes the cancellation away, and the last one has only the unconfirmed reprint.
  expect([await back.next(), await back.next()]).toMatchObject(copies)
  expect(await back.missedMessages()).toMatchObject(copies)
  expect(await back.missedMessages()).toMatchObject(copies.slice(1))
})

test('an order that a linked terminal does not confirm comes again and again', async () => {
  const impatient = await startCloud({ repeatOrdersEvery: 5 })
  const { next } = await linkTerminal(impatient)
  const { frames } = impatient.pushOrder(device)
  // The first is the push itself, the other two are repeats from the 5 ms timer.
  expect([await next(), await next(), await next()]).toEqual([frames[0], frames[0], frames[0]])
  // `afterEach` stops only the shared cloud, so this one has to be stopped here.
  await impatient.stop()
})

test('an order above 1 MiB ends a link that takes no more, and waits for the next one', async () => {
  const small = await linkTerminal(cloud, { maxPayload: 1024 * 1024 })
  const { order_id } = cloud.pushOrder(device, { kind: 'large' })
  // 1006 is what a WebSocket reports when it ended without a close frame. The order stays
  // unconfirmed and so waits for the next link.
  expect(await small.closed).toBe(1006)
  const { missedMessages } = await linkTerminal(cloud)
  expect(await missedMessages()).toMatchObject([{ order_id }])
})

test('a link breaks off in the middle of a frame, or falls silent until the last check ends it', async () => {
  const broken = await linkTerminal(cloud)
  // A frame's fault is set under `/ws/` and its type. `times: 1` lets it hit one frame only, so
  // the later links are untouched.
  cloud.answer('/ws/new_print_order', { transfer: 'cut', times: 1 })
  cloud.pushOrder(device)
  expect(await broken.closed).toBe(1006)

  const deaf = await linkTerminal(cloud)
  // The terminal leaves the check unanswered, so a patience of 1 ms is enough to end the link.
  expect(await cloud.checkHeartbeat(device, 1)).toBe(false)
  expect(await deaf.closed).toBe(4001)

  const { send, next } = await linkTerminal(cloud)
  const timestamp = new Date().toISOString()
  // The first ping takes the fault and, as `times` falls from 1 to 0, removes it. The second is
  // answered as usual, so one response arrives for two pings.
  cloud.answer('/ws/heartbeat_response', { hang: true, times: 1 })
  send({ type: 'heartbeat_ping', timestamp, from: 'client' })
  send({ type: 'heartbeat_ping', timestamp, from: 'client' })
  expect(await next()).toMatchObject({ type: 'heartbeat_response' })
  // Not awaited yet: the check settles only after the terminal has answered it, which happens
  // below.
  const isAlive = cloud.checkHeartbeat(device)
  expect(await next()).toMatchObject({ type: 'final_heartbeat_check' })
  send({ type: 'heartbeat_response', timestamp })
  expect(await isAlive).toBe(true)
})

test('frames and requests that are not as they should be are refused with a note', async () => {
  const { confirm, next, send } = await linkTerminal(cloud)
  const { order_id, frames } = cloud.pushOrder(device)
  const [item] = orderIn(frames[0] as Frame).items ?? []
  await next()
  // Each change is laid over a report that is otherwise right, so only the named field can be at
  // fault. The ISO time is a valid date but not the number this frame asks for.
  const refusedFrames: [object, string][] = [
    [{ timestamp: new Date().toISOString() }, 'timestamp must be a time in milliseconds'],
    [{ status: 'printed' }, 'status must be one of'],
    [{ retry_count: undefined }, 'retry_count must be a whole number'],
  ]
  for (const [change, complaint] of refusedFrames) {
    const answer = await confirm(order_id, item?.order_item_id, change)
    expect(answer).toMatchObject({ success: false, message: expect.stringContaining(complaint) })
    expect(cloud.notes.at(-1)).toContain(complaint)
  }
  // The id 1 passes the field rules but belongs to no item, so it is refused by the answer and not
  // by the check.
  expect(await confirm(order_id, 1)).toMatchObject({ success: false })
  expect(cloud.notes.at(-1)).toContain('names what the cloud does not know')
  // A ping has no `refusal`, so nothing comes back for it, and the confirmation that follows must
  // get its own answer over the same link.
  send({ type: 'heartbeat_ping', timestamp: '', from: 'client' })
  expect(await confirm(order_id, item?.order_item_id)).toMatchObject({ success: true })

  const report = { device_unique_id: device, timestamp: new Date().toISOString() }
  // Lacks `error_message`, which an offline printer must have even if it is empty.
  const offline = [{ name: 'Photo Corner', printer_id: 3, db_type: 'photo', error_type: 'offline' }]
  const refusedRequests: [string, object, string][] = [
    [
      '/print/printer/health-report',
      { ...report, printers: { offline, online: [] } },
      'error_message',
    ],
    ['/order/order/order-abandon-batch', { orders: [] }, 'terminal_id'],
    ['/order/order-item/update-status', { order_item_id: 1, order_id }, 'order_sn'],
    ['/print/printer/init-mobile-printer-list', { store_id: '2001' }, 'terminal_id'],
  ]
  for (const [address, body, complaint] of refusedRequests) {
    expect((await post(cloud, address, body)).status).toBe(400)
    expect(cloud.notes.at(-1)).toContain(`refused POST ${address}: `)
    expect(cloud.notes.at(-1)).toContain(complaint)
  }
})

test('a printer that the terminal reports as away is marked until it is back', async () => {
  const report = (printers: object) =>
    post(cloud, '/print/printer/health-report', {
      device_unique_id: device,
      printers,
      timestamp: new Date().toISOString(),
    })
  // `db_type` picks the list of photo printers, and the id 3 is looked up there.
  const printer = { name: 'Photo Corner', printer_id: 3, db_type: 'photo' }
  const failing = { ...printer, error_type: 'offline', error_message: '' }
  expect(await dataOf(await report({ offline: [failing], online: [] }))).toBeNull()
  // Being listed as offline sets 1; the report after it lists the printer as online, which sets 0
  // again.
  expect(cloud.store.photo_printers).toMatchObject([{ id: 3, error_status: 1 }])
  await report({ offline: [], online: [printer] })
  expect(cloud.store.photo_printers).toMatchObject([{ error_status: 0 }])
})
