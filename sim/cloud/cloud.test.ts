import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { PDFDocument } from '@cantoo/pdf-lib'
import { afterEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { type Cloud, type CloudOptions, type Frame, startCloud } from '.'

const device = 'a'.repeat(64)
let cloud: Cloud
const start = async (options?: CloudOptions) => {
  cloud = await startCloud(options)
}
afterEach(() => cloud.stop())

const post = (address: string, body: unknown, headers: Record<string, string> = {}) =>
  fetch(cloud.url + address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  })
const dataOf = async (response: Response) => (await response.json()).data

/** A terminal's end of the order link: sends frames, gives what arrives one by one. */
async function terminal() {
  const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`)
  const arrived: Frame[] = []
  socket.on('message', (data) => {
    arrived.push(JSON.parse(String(data)))
    socket.emit('frame')
  })
  await once(socket, 'open')
  const link = {
    socket,
    send: (frame: Frame) => socket.send(JSON.stringify(frame)),
    async next() {
      if (!arrived.length) await once(socket, 'frame')
      return arrived.shift() as Frame
    },
  }
  link.send({ type: 'register_electron_client', device_unique_id: device })
  return { ...link, registration: await link.next() }
}

test('a new terminal finds a store with active printers', async () => {
  await start()
  const config = await dataOf(
    await post('/print/file-config/get-config', { device_unique_id: device }),
  )
  expect(config).toMatchObject({ terminal_id: 3001, store_id: 2001, tenant_id: 1001 })

  const ids = { terminal_id: '3001', store_id: '2001', tenant_id: '1001' }
  for (const list of ['printer/init-mobile-printer-list', 'photo-print/init-photo-printer-list']) {
    expect(await dataOf(await post(`/print/${list}`, ids))).toMatchObject([{ is_active: true }])
  }
})

test('an order reaches the terminal with its files, is confirmed and reported', async () => {
  await start()
  const { next, send, registration } = await terminal()
  expect(registration).toMatchObject({ type: 'registration_success', is_reconnect: false })

  cloud.pushOrder(device, { pages: 3 })
  const { order_id, order_data } = (await next()) as Frame & {
    order_data: { files: { url: string; order_item_id: number }[]; pickup_code_url: string }
  }
  const [file] = order_data.files
  const bytes = await (await fetch(file?.url ?? '')).arrayBuffer()
  expect((await PDFDocument.load(bytes)).getPageCount()).toBe(3)
  expect((await fetch(order_data.pickup_code_url)).status).toBe(200)

  const item = { order_id, order_item_id: file?.order_item_id }
  send({ type: 'update_order_item_status', ...item, status: 'received' })
  expect(await next()).toMatchObject({ success: true, data: { order_id, order_status: 30 } })
  const report = await post('/order/order-item/update-status', { ...item, status: 'completed' })
  expect(await report.json()).toMatchObject({ code: 200, data: { order_status: 40 } })
  expect(cloud.store.orders).toMatchObject([{ order_id, items: [{ status: 'completed' }] }])
})

test('what a terminal missed while away comes back: orders until confirmed, notices once', async () => {
  await start()
  const before = await terminal()
  cloud.cutLink()
  await once(before.socket, 'close')
  const { order_id } = cloud.pushOrder(device)
  cloud.push(device, { type: 'cancel_print_order', order_id: 1 })

  const { registration, send, next } = await terminal()
  expect(registration.is_reconnect).toBe(true)
  send({ type: 'request_offline_messages', device_unique_id: device })
  expect((await next()).messages).toMatchObject([{ order_id }, { type: 'cancel_print_order' }])
  send({ type: 'request_offline_messages', device_unique_id: device })
  expect((await next()).messages).toMatchObject([{ order_id }])
})

test('a token that the cloud does not know is refused until it is renewed', async () => {
  await start()
  const ask = (token: string) =>
    post(
      '/print/file-config/get-config',
      { device_unique_id: device },
      { Authorization: `Bearer ${token}` },
    )
  expect((await ask('old')).status).toBe(401)
  const { access_token } = await dataOf(await post('/auth/auto-auth/refresh', {}))
  expect((await ask(access_token)).status).toBe(200)
})

test('an operator logs in, and a device of another store is asked first', async () => {
  await start({ store: { new_devices_join_store: null } })
  const login = async (more: object) =>
    (
      await post('/auth/auto-auth/login', { username: 'demo', password: 'demo1234', ...more })
    ).json()

  expect(await login({ password: 'x' })).toMatchObject({ data: { error_code: 'wrong_password' } })
  const asked = await login({ device_unique_id: device })
  expect(asked.data).toMatchObject({ need_register_device: true, store_id: 2001 })
  const { data } = await login({ device_unique_id: device, confirm_register: true, is_dark: 1 })
  expect(data).toMatchObject({ terminal_id: 3001, switch_config: { is_dark: 1, is_voice: 1 } })

  const profile = await post(
    '/user/user/get-user-info',
    {},
    { Authorization: `Bearer ${data.token}` },
  )
  expect(await dataOf(profile)).toMatchObject({ username: 'demo', store_id: 2001 })
})

test('an address fails as told, then works again', async () => {
  await start()
  const address = '/print/file-config/get-config'
  const call = async () => {
    const response = await post(address, { device_unique_id: device })
    return [response.status, await response.text()]
  }
  cloud.answer(address, { status: 502, times: 1 })
  expect(await call()).toEqual([502, expect.stringContaining('"success":false')])
  cloud.answer('/print/*', { garbage: true, times: 1 })
  const [, broken] = await call()
  expect(() => JSON.parse(String(broken))).toThrow()
  cloud.answer(address, { body: { success: true, code: '200' } })
  expect(await call()).toEqual([200, '{"success":true,"code":"200"}'])
  cloud.answer(address)
  expect(await call()).toEqual([200, expect.stringContaining('"store_id":2001')])

  cloud.answer('/ws', { status: 503 })
  const refusedLink = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`)
  expect(String(await once(refusedLink, 'error'))).toContain('503')

  cloud.answer(address, { hang: true })
  const hanging = call()
  const entry = await cloud.awaitRequest(address, ({ status }) => status === undefined)
  await post('/auth/auto-auth/refresh', {})
  expect(entry.status).toBeUndefined()
  await cloud.stop()
  await expect(hanging).rejects.toThrow()
})

test('a page from a file may call, and an unknown address says so', async () => {
  const log = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'cloud-')), 'cloud.jsonl')
  await start({ log })
  const headers = { Origin: 'null', 'Access-Control-Request-Headers': 'authorization,content-type' }
  const preflight = await fetch(`${cloud.url}/auth/x`, { method: 'OPTIONS', headers })
  expect(preflight.headers.get('access-control-allow-headers')).toBe('authorization,content-type')

  const response = await post('/auth/x', {})
  expect([response.status, response.headers.get('access-control-allow-origin')]).toEqual([404, '*'])
  expect(fs.readFileSync(log, 'utf8')).toContain('no such address: POST /auth/x')
  fs.rmSync(path.dirname(log), { recursive: true })
})

test('a person does the same from a shell', async () => {
  await start()
  const control = async (address: string, form = '') => {
    const body = new URLSearchParams(form)
    return (await fetch(`${cloud.url}/_control/${address}`, { method: 'POST', body })).json()
  }
  expect(await control('order')).toMatchObject({ error: expect.stringContaining('no terminal') })

  const { next, socket } = await terminal()
  await control('order', 'kind=photo&copies=2')
  expect(await next()).toMatchObject({ type: 'new_print_order', order_data: { printer_type: 2 } })
  await control('push', 'frame={"type":"heartbeat"}')
  expect(await next()).toEqual({ type: 'heartbeat' })
  await control('answer?path=/site/manual&status=500')
  expect((await fetch(`${cloud.url}/site/manual`)).status).toBe(500)
  expect(await control('cut')).toEqual({ devices: [device] })
  await once(socket, 'close')
})

test('an edit of the shop file counts at once; a broken one is kept and complained of', async () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'cloud-'))
  const store = path.join(folder, 'shop.json')
  await start({ store })
  const printers = async () =>
    dataOf(await post('/print/printer/init-mobile-printer-list', { store_id: '2001' }))

  const shop = JSON.parse(fs.readFileSync(store, 'utf8'))
  shop.printers[0].is_active = false
  fs.writeFileSync(store, JSON.stringify(shop))
  expect(await printers()).toMatchObject([{ is_active: false }])

  fs.writeFileSync(store, '{ "printers": [')
  await post('/auth/auto-auth/refresh', {})
  expect(fs.readFileSync(store, 'utf8')).toBe('{ "printers": [')
  await expect(startCloud({ store })).rejects.toThrow('mend or delete it')
  fs.rmSync(folder, { recursive: true })
})
