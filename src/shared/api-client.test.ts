import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { ApiClient, SHARED_API_CONFIG } from './api-client'

interface Received {
  path: string
  method: string
  headers: http.IncomingHttpHeaders
  body: string
}

/** A reply is JSON unless it says otherwise; `never` leaves the caller waiting. */
type Reply = { status?: number; type?: string; body?: unknown; never?: true; broken?: true }

const { LOGIN_ENDPOINT, REFRESH_ENDPOINT } = SHARED_API_CONFIG.AUTH
const received: Received[] = []
let answer: (request: Received) => Reply = () => ({})
const cloud = http.createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  const { url: path = '', method = '', headers } = request
  received.push({ path, method, headers, body })
  const reply = answer({ path, method, headers, body })
  if (reply.never) return
  if (reply.broken) return void request.socket.destroy()
  response.writeHead(reply.status ?? 200, { 'Content-Type': reply.type ?? 'application/json' })
  response.end(typeof reply.body === 'string' ? reply.body : JSON.stringify(reply.body ?? {}))
})

let config = SHARED_API_CONFIG
let client: ApiClient
let pauses: number[]

/** A client whose pauses are noted down in place of being waited for. */
function newClient() {
  const created = new ApiClient(config)
  vi.spyOn(created, 'delay').mockImplementation(async (ms) => void pauses.push(ms))
  return created
}

beforeAll(async () => {
  await new Promise<void>((resolve) => cloud.listen(0, '127.0.0.1', resolve))
  const { port } = cloud.address() as AddressInfo
  config = { ...config, BASE_URL: `http://127.0.0.1:${port}` }
  for (const level of ['warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
})
afterAll(() => {
  cloud.closeAllConnections()
  cloud.close()
})
beforeEach(() => {
  received.length = 0
  pauses = []
  client = newClient()
})
afterEach(() => void vi.useRealTimers())

const failureOf = (call: Promise<unknown>) =>
  call.then(
    () => undefined,
    (error: Error) => error.message,
  )

test('calls are POSTs of JSON with the held token', async () => {
  answer = () => ({ body: { code: 200, data: [1] } })
  client.setToken('T')
  expect(await client.post('/a', { x: 1 })).toEqual({ code: 200, data: [1] })
  await client.get('/b')
  await client.put('/c', { x: 1 })
  await client.delete('/d')
  await client.request('/e', { headers: { Authorization: 'Own' } })
  await client.request(LOGIN_ENDPOINT)
  expect(
    received.map(({ path, method, headers, body }) => [method, path, body, headers.authorization]),
  ).toEqual([
    ['POST', '/a', '{"x":1}', 'Bearer T'],
    ['POST', '/b', '', 'Bearer T'],
    ['POST', '/c', '{"x":1,"_method":"PUT"}', 'Bearer T'],
    ['POST', '/d', '{"_method":"DELETE"}', 'Bearer T'],
    ['POST', '/e', '', 'Own'],
    ['POST', LOGIN_ENDPOINT, '', undefined],
  ])
  expect(received[0]?.headers).toMatchObject({
    accept: 'application/json',
    'content-type': 'application/json',
  })

  const form = new FormData()
  form.set('file', new Blob(['x']), 'x.txt')
  await client.upload('/f', form)
  expect(received.at(-1)?.headers['content-type']).toMatch(/^multipart\/form-data; boundary=/)
})

test.each<[string, Reply, string]>([
  ['business failure', { body: { success: false, error: 'E', msg: 'M' } }, 'E'],
  ['business failure without text', { body: { success: false, code: 200 } }, '操作失败'],
  ['code as text', { body: { code: '200' } }, '请求失败(200)'],
  ['code null', { body: { code: null } }, '请求失败(null)'],
  ['status with JSON', { status: 500, body: { message: '', msg: 'M' } }, 'M'],
  ['status with text', { status: 503, type: 'text/plain', body: 'busy' }, 'busy'],
  ['status with broken JSON', { status: 429, body: '{' }, 'HTTP Error: 429 - Too Many Requests'],
])('%s: four attempts, then its text', async (_name, reply, text) => {
  answer = () => reply
  expect(await failureOf(client.post('/a', { x: 1 }))).toBe(text)
  expect(received.map(({ body }) => body)).toEqual(Array(4).fill('{"x":1}'))
  expect(pauses).toEqual([1000, 2000, 4000])
})

test.each<[string, Reply, unknown]>([
  ['text', { type: 'text/plain', body: '{"success":false}' }, '{"success":false}'],
  ['broken JSON', { body: '{"success":false' }, '{"success":false'],
  ['JSON null', { body: 'null' }, null],
])('a successful reply of %s is the answer as it is', async (_name, reply, expected) => {
  answer = () => reply
  expect(await client.post('/a')).toEqual(expected)
})

test('a connection that breaks is tried four times', async () => {
  answer = () => ({ broken: true })
  expect(await failureOf(client.post('/a'))).toBe('fetch failed')
  expect([received.length, pauses]).toEqual([4, [1000, 2000, 4000]])
})

test('no reply within 30 s ends the call without a retry, as does a text that says timeout', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const arrived = new Promise<void>((resolve) => {
    answer = () => {
      resolve()
      return { never: true }
    }
  })
  const failure = failureOf(client.post('/a'))
  await arrived
  await vi.advanceTimersByTimeAsync(29_999)
  expect(await Promise.race([failure, 'waiting'])).toBe('waiting')
  await vi.advanceTimersByTimeAsync(1)
  expect(await failure).toBe('请求超时，请稍后重试')
  answer = () => ({ status: 504, body: { message: 'upstream timeouts' } })
  expect(await failureOf(client.post('/a'))).toBe('请求超时，请稍后重试')
  expect([received.length, pauses]).toEqual([2, []])
})

test('a 401 is answered with one refresh for all, and the call goes on with the new token', async () => {
  client.setToken('old')
  answer = ({ path, headers }) => {
    if (path === REFRESH_ENDPOINT) return { body: { data: { token: 'new' } } }
    return headers.authorization === 'Bearer new' ? { body: 'true' } : { status: 401 }
  }
  expect(await Promise.all([client.post('/a'), client.post('/b')])).toEqual([true, true])
  const refreshes = received.filter(({ path }) => path === REFRESH_ENDPOINT)
  expect(refreshes.map(({ body, headers }) => [body, headers.authorization])).toEqual([
    ['{"device_unique_id":"","computer_name":"","os_type":""}', undefined],
  ])
  expect([client.getToken(), pauses]).toEqual(['new', []])
})

test('a refresh that yields no token ends the call with the text of the 401', async () => {
  client.setToken('old')
  answer = ({ path }) =>
    path === REFRESH_ENDPOINT ? { body: {} } : { status: 401, body: { message: 'expired' } }
  expect(await failureOf(client.post('/a'))).toBe('expired')
  expect([received.length, client.isAuthenticated()]).toEqual([2, false])
})

test('one instance makes 100 attempts a minute', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  answer = () => ({})
  for (let count = 0; count < 100; count++) await client.post('/a')
  expect(client.getStats()).toEqual({
    totalRequestsInWindow: 100,
    rateLimitRemaining: 0,
    isRateLimited: true,
  })
  vi.setSystemTime(Date.now() + 59_999)
  expect(await failureOf(client.post('/a'))).toBe('Rate limit exceeded. Please try again later.')
  await newClient().post('/a')
  vi.setSystemTime(Date.now() + 1)
  await client.post('/a')
  expect([received.length, pauses]).toEqual([102, []])
})

test('a login holds its token, or asks for the registration of the device', async () => {
  const user = { name: 'U', avatar: 'A' }
  answer = () => ({ body: { code: 200, access_token: 'T', user } })
  expect(await client.login({ name: 'n' })).toEqual({
    ...{ token: 'T', access_token: 'T', user, avatar: 'A', code: 200 },
  })
  expect([received[0]?.body, client.getToken()]).toEqual(['{"name":"n"}', 'T'])
  answer = () => ({ status: 500 })
  await client.logout()
  expect(client.getToken()).toBeUndefined()

  answer = () => ({ body: { data: { need_register_device: true, store_id: 3 } } })
  expect(await client.login({})).toEqual({
    ...{ need_register_device: true, store_id: 3, store_name: '', username: '' },
  })
  expect(client.getToken()).toBeUndefined()
})

test.each([
  [{ message: '登录成功' }, '登录失败：服务器响应格式错误，未返回有效令牌'],
  [{ message: 'M', msg: 'locked' }, 'locked'],
  [{}, '登录失败：服务器未返回有效令牌'],
])('a login without a token fails at once: %j', async (body, text) => {
  answer = () => ({ body })
  expect(await failureOf(client.login({}))).toBe(text)
  expect(received).toHaveLength(1)
})
