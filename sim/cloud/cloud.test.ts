/*
 * Runs a real cloud for each test and talks to it over HTTP and WebSocket, as a terminal, an
 * operator or a person at a shell would. `start` fills the shared `cloud` with the options a test
 * needs, and the hook stops it afterwards. Tests that keep a log or a shop file do so in a
 * temporary folder of their own and remove it at the end.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { type Cloud, type CloudOptions, startCloud } from '.'
import { dataOf, device, linkTerminal, post } from './test-terminal'

let cloud: Cloud
/**
 * A second start replaces `cloud`, and the hook stops only the last one, so a test that starts
 * again must stop the first itself.
 */
const start = async (options?: CloudOptions) => {
  cloud = await startCloud(options)
}
// One test has already stopped its cloud when this runs, so `stop` has to bear a second call.
afterEach(() => cloud.stop())

const ids = { terminal_id: '3001', store_id: '2001', tenant_id: '1001' }
const lists = [
  '/print/printer/init-mobile-printer-list',
  '/print/photo-print/init-photo-printer-list',
]

test('a new terminal finds a store with the printers of its PC', async () => {
  await start()
  // The config is asked first, because the lists below are asked for under the ids it is expected
  // to give.
  const config = await dataOf(
    await post(cloud, '/print/file-config/get-config', { device_unique_id: device }),
  )
  expect(config).toMatchObject({ terminal_id: 3001, store_id: 2001, tenant_id: 1001 })

  const printers = await Promise.all(
    lists.map(async (list) => dataOf(await post(cloud, list, ids))),
  )
  // Matching is loose on fields but strict on the number and order of printers. The third name
  // reads \\COUNTER-PC\Front Desk Laser once the escapes are resolved.
  expect(printers).toMatchObject([
    [
      { name: 'Front Desk Laser', type: 'hb', is_active: true },
      { name: '彩色激光 (二楼)', type: 'cs', is_active: true },
      { name: '\\\\COUNTER-PC\\Front Desk Laser', type: 'hb', is_active: true },
    ],
    [{ name: 'Photo Corner', is_active: true }],
  ])
})

test('a token that the cloud does not know is refused until it is renewed', async () => {
  await start()
  const ask = (token: string) =>
    post(
      cloud,
      '/print/file-config/get-config',
      { device_unique_id: device },
      { Authorization: `Bearer ${token}` },
    )
  expect((await ask('old')).status).toBe(401)
  const { access_token } = await dataOf(await post(cloud, '/auth/auto-auth/refresh', {}))
  expect((await ask(access_token)).status).toBe(200)
})

test('an operator logs in, and a device of another store is asked first', async () => {
  // With null here a new device is not taken into the store by itself, which is what brings up the
  // question about registering.
  await start({ store: { new_devices_join_store: null } })
  const login = async (more: object) => {
    // `more` is spread last, so a wrong password given there replaces the right one.
    const account = { username: 'demo', password: 'demo1234', ...more }
    return (await post(cloud, '/auth/auto-auth/login', account)).json()
  }
  expect(await login({ password: 'x' })).toMatchObject({ data: { error_code: 'wrong_password' } })
  const asked = await login({ device_unique_id: device })
  expect(asked.data).toMatchObject({ need_register_device: true, store_id: 2001 })
  // is_dark is sent along and must come back in the switches, next to is_voice, which the call did
  // not name.
  const { data } = await login({ device_unique_id: device, confirm_register: true, is_dark: 1 })
  expect(data).toMatchObject({ terminal_id: 3001, switch_config: { is_dark: 1, is_voice: 1 } })

  const headers = { Authorization: `Bearer ${data.token}` }
  const profile = await post(cloud, '/user/user/get-user-info', {}, headers)
  expect(await dataOf(profile)).toMatchObject({ username: 'demo', store_id: 2001 })
})

test('an address fails as told, then works again', async () => {
  await start()
  const address = '/print/file-config/get-config'
  const call = async () => {
    const response = await post(cloud, address, { device_unique_id: device })
    return [response.status, await response.text()]
  }
  // `times: 1` makes the fault wear off after one call, so the next fault, set for all of /print/,
  // meets a healthy address.
  cloud.answer(address, { status: 502, times: 1 })
  expect(await call()).toEqual([502, expect.stringContaining('"success":false')])
  cloud.answer('/print/*', { garbage: true, times: 1 })
  const [, broken] = await call()
  expect(() => JSON.parse(String(broken))).toThrow()
  // This one has no `times` and would last, so it takes the call without a fault below to end it.
  cloud.answer(address, { body: { success: true, code: '200' } })
  expect(await call()).toEqual([200, '{"success":true,"code":"200"}'])
  cloud.answer(address)
  expect(await call()).toEqual([200, expect.stringContaining('"store_id":2001')])

  cloud.answer('/ws', { status: 503 })
  const refusedLink = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`)
  // A refused handshake shows up as an 'error' event. When `once` waits for 'error' itself it
  // resolves with the error instead of rejecting, and the message holds the status.
  expect(String(await once(refusedLink, 'error'))).toContain('503')
})

test('a call without an answer gets it when the address is well again, or never', async () => {
  await start()
  const address = '/auth/auto-auth/refresh'
  const hangingCall = async () => {
    cloud.answer(address, { hang: true, times: 1 })
    // Not awaited, since no answer will come yet; awaitRequest tells that the call has arrived.
    // The second call is answered, as the fault was good for one only, and the first must still
    // have no status then.
    const reply = post(cloud, address, {})
    const entry = await cloud.awaitRequest(address)
    await post(cloud, address, {})
    expect(entry.status).toBeUndefined()
    // The promise is wrapped in an object because an async function that returns a bare promise
    // waits for it, and this one would hang.
    return { reply }
  }
  const first = await hangingCall()
  cloud.answer(address)
  expect((await first.reply).status).toBe(200)
  // Claims the second call that hangingCall made. Otherwise the next round's wait would be given
  // that old call instead of its own.
  await cloud.awaitRequest(address)

  const second = await hangingCall()
  // The expectation is attached before the stop, so that the rejection finds a handler when it
  // comes.
  const lost = expect(second.reply).rejects.toThrow()
  await cloud.stop()
  await lost
})

test('a page from a file may call, and an unknown address says so', async () => {
  const log = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'cloud-')), 'cloud.jsonl')
  await start({ log })
  // Browsers send the origin "null" for a page opened from a file.
  const headers = { Origin: 'null', 'Access-Control-Request-Headers': 'authorization,content-type' }
  const preflight = await fetch(`${cloud.url}/auth/x`, { method: 'OPTIONS', headers })
  expect(preflight.headers.get('access-control-allow-headers')).toBe('authorization,content-type')

  const response = await post(cloud, '/auth/x', {})
  // The 404 must carry the header as well, or the page could not read the answer.
  expect([response.status, response.headers.get('access-control-allow-origin')]).toEqual([404, '*'])
  expect(fs.readFileSync(log, 'utf8')).toContain('no such address: POST /auth/x')
  fs.rmSync(path.dirname(log), { recursive: true })
})

test('a person does the same from a shell', async () => {
  // The ampersand and the quotes are there to show that links are escaped: they must come out as
  // &#38; and &#34;.
  await start({ links: { 'The print shop': 'http://127.0.0.1:9/?a=1&b="2"' } })
  expect(await (await fetch(cloud.url)).text()).toContain(
    '<a href="http://127.0.0.1:9/?a=1&#38;b=&#34;2&#34;">The print shop</a>',
  )
  const control = async (address: string, form: Record<string, string> = {}) => {
    // A form carries only text, so the count and the JSON below also test that fields get their
    // types back.
    const body = new URLSearchParams(form)
    return (await fetch(`${cloud.url}/_control/${address}`, { method: 'POST', body })).json()
  }
  expect(await control('order')).toMatchObject({ error: expect.stringContaining('no terminal') })

  const { next, closed } = await linkTerminal(cloud)
  const delivery = '{"status":404,"times":1}'
  const { orders } = await control('order', { kind: 'photo', copies: '2', delivery })
  const { order_id, order_data } = (await next()) as { order_id?: number; order_data?: PhotoOrder }
  expect(orders).toMatchObject([{ order_id }])
  expect(order_data).toMatchObject({ printer_type: 2, target_printer: 'Photo Corner' })
  const address = order_data?.files[0]?.url ?? ''
  // The fault was for one time only, so the first fetch of the file fails and the second succeeds.
  expect([(await fetch(address)).status, (await fetch(address)).status]).toEqual([404, 200])

  await control('change', { order_id: `${order_id}`, action: 'cancel', reason: '007' })
  expect(await next()).toMatchObject({ type: 'cancel_print_order', order_id, reason: '007' })
  await control('shop?is_open=false&reason=盘点')
  expect(await next()).toMatchObject({
    type: 'store_status_change',
    is_open: false,
    reason: '盘点',
  })
  await control('push', { frame: '{"type":"heartbeat"}' })
  expect(await next()).toEqual({ type: 'heartbeat' })
  await control('answer?path=/site/manual&status=500')
  expect((await fetch(`${cloud.url}/site/manual`)).status).toBe(500)
  expect(await control('cut?code=1012')).toEqual({ devices: [device] })
  expect(await closed).toBe(1012)
})

test('an order that no printer of the shop suits is not sent, unless it names one', async () => {
  await start({ store: { photo_printers: [] } })
  const { next } = await linkTerminal(cloud)
  const order = async (more: object) => {
    const reply = await post(cloud, '/_control/order', more)
    // Keeps the code before the colon, and gives undefined when the order went through.
    return (await reply.json()).error?.split(':')[0]
  }
  expect(await order({ kind: 'photo' })).toBe('photo_printer_no_match')
  expect(await order({ kind: 'printers' })).toBe('photo_printer_no_match')
  // The list is emptied on the live shop, without a restart, and the reason changes with the next
  // order.
  cloud.store.printers = []
  expect(await order({ kind: 'photo' })).toBe('store_no_printer')
  expect(cloud.store.orders).toEqual([])
  // A named printer is accepted although both lists are empty by now.
  expect(await order({ kind: 'photo', printer: 'Photo Corner' })).toBeUndefined()
  expect(await next()).toMatchObject({ order_data: { target_printer: 'Photo Corner' } })
})

interface PhotoOrder {
  files: { url: string }[]
}

test('an edit of the shop file counts at once; a broken one is kept and complained of', async () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'cloud-'))
  const store = path.join(folder, 'shop.json')
  await start({ store })

  // The folder was empty, so the start must have written the file by the time it is read here.
  const shop = JSON.parse(fs.readFileSync(store, 'utf8'))
  shop.printers = [{ ...shop.printers[0], is_active: false }]
  fs.writeFileSync(store, JSON.stringify(shop))
  expect(await dataOf(await post(cloud, lists[0] ?? '', ids))).toMatchObject([{ is_active: false }])

  fs.writeFileSync(store, '{ "printers": [')
  // A call gives the cloud an occasion to touch the file; the broken text must still be there,
  // letter for letter.
  await post(cloud, '/auth/auto-auth/refresh', {})
  expect(fs.readFileSync(store, 'utf8')).toBe('{ "printers": [')
  // startCloud is called directly, so that `cloud` stays the running one that the hook has to
  // stop.
  await expect(startCloud({ store })).rejects.toThrow('mend or delete it')
  fs.rmSync(folder, { recursive: true })
})

test('a terminal that a person releases stays released when the cloud comes up again', async () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'cloud-'))
  const store = path.join(folder, 'shop.json')
  const config = async () =>
    (await post(cloud, '/print/file-config/get-config', { device_unique_id: device })).json()
  await start({ store })
  expect(await config()).toMatchObject({ data: { store_id: 2001 } })
  await fetch(`${cloud.url}/_control/release-terminal`, { method: 'POST' })
  await cloud.stop()
  await start({ store })
  // The first start gave this device a store without asking; after the release, a restart on the
  // same file must not do so again.
  expect(await config()).toMatchObject({ success: false })
  fs.rmSync(folder, { recursive: true })
})
