/*
 * Runs `ApiClient` and `callCloud` over real connections to a local server that plays the cloud. A
 * test sets `answer` to choose the replies, makes its calls, and then looks at `received` for what
 * arrived and at `pauses` for the waits between attempts. The server's address is written into the
 * shared configuration, which both ways of calling read at each request. Before each test the two
 * records are emptied and a new client is made, but `answer` stays until it is set again.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { ApiClient, callCloud, SHARED_API_CONFIG } from './api-client'

interface Received {
  path: string
  method: string
  headers: http.IncomingHttpHeaders
  body: string
}

/** A reply is JSON unless it says otherwise; `ends` tells how it goes wrong. */
type Reply = {
  status?: number
  type?: string
  location?: string
  body?: unknown
  /**
   * 'never' leaves the request without any reply and 'broken' cuts the connection before one.
   * 'half' sends the headers and at most nine characters, then closes; 'stalls' sends the same but
   * leaves the connection open.
   */
  ends?: 'never' | 'half' | 'broken' | 'stalls'
}

const { LOGIN_ENDPOINT, REFRESH_ENDPOINT } = SHARED_API_CONFIG.AUTH
const received: Received[] = []
let answer: (request: Received) => Reply | Promise<Reply> = () => ({})
const cloud = http.createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  const { url: path = '', method = '', headers } = request
  // Noted before the answer is chosen, so requests that get no reply are counted as well.
  received.push({ path, method, headers, body })
  const { status = 200, ends, ...reply } = await answer({ path, method, headers, body })
  if (ends === 'never') return
  if (ends === 'broken') return void request.socket.destroy()
  response.writeHead(status, {
    'Content-Type': reply.type ?? 'application/json',
    ...(reply.location && { Location: reply.location }),
  })
  // A string goes out as it stands, which allows broken JSON; a missing body or null becomes `{}`,
  // so a JSON null has to be given as the string 'null'.
  const text = typeof reply.body === 'string' ? reply.body : JSON.stringify(reply.body ?? {})
  if (!ends) return void response.end(text)
  // Even when the nine characters hold the whole text, as with `{}`, the body stays unfinished
  // because `end` is not called. Closing waits for the write's callback, so that the beginning
  // goes out first.
  response.write(text.slice(0, 9), () => ends === 'half' && request.socket.destroySoon())
})

let client: ApiClient
let pauses: number[]

/** A client whose pauses are noted down in place of being waited for. */
function newClient() {
  const created = new ApiClient()
  // `pauses` is looked up at each call, so the array that `beforeEach` puts in place is the one
  // that fills.
  vi.spyOn(created, 'delay').mockImplementation(async (ms) => void pauses.push(ms))
  return created
}

beforeAll(async () => {
  await new Promise<void>((resolve) => cloud.listen(0, '127.0.0.1', resolve))
  const { port } = cloud.address() as AddressInfo
  // Changed in place, because the client's default configuration and `callCloud` share this very
  // object.
  SHARED_API_CONFIG.BASE_URL = `http://127.0.0.1:${port}`
  for (const level of ['warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
})
afterAll(() => {
  // Replies of the kinds 'never' and 'stalls' leave connections open, which `close` alone would
  // wait for.
  cloud.closeAllConnections()
  cloud.close()
})
beforeEach(() => {
  received.length = 0
  pauses = []
  client = newClient()
})
afterEach(() => void vi.useRealTimers())

/**
 * A call that succeeds gives undefined, so a test that expects a text fails on it.
 */
const failureOf = (call: Promise<unknown>) =>
  call.then(
    () => undefined,
    (error: Error) => error.message,
  )

test('calls are POSTs of JSON with the held token', async () => {
  answer = () => ({ body: { code: 200, data: [1] } })
  client.setToken('T')
  expect(await client.post('/a', { x: 1 })).toEqual({ code: 200, data: [1] })
  // Without parameters there is no body at all, not an empty object. The own header of '/e' and
  // the login endpoint both keep the held token out.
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

// The rows also fix the finer rules: `success: false` outweighs a code of 200, the code is
// compared strictly so that '200' and null fail, an empty `message` gives way to the next name,
// and a failed status whose JSON cannot be read falls back to the status line.
test.each<[string, Reply, string]>([
  ['business failure', { body: { success: false, error: 'E', msg: 'M' } }, 'E'],
  ['business failure without text', { body: { success: false, code: 200 } }, '操作失败'],
  ['code as text', { body: { code: '200' } }, '请求失败(200)'],
  ['code null', { body: { code: null } }, '请求失败(null)'],
  ['status with JSON', { status: 500, body: { message: '', msg: 'M' } }, 'M'],
  ['status with text', { status: 503, type: 'text/plain', body: 'busy' }, 'busy'],
  ['status with broken JSON', { status: 429, body: '{' }, 'HTTP Error: 429 - Too Many Requests'],
  ['redirect', { status: 302, location: '/', body: '{}' }, 'HTTP Error: 302 - Found'],
  ['connection that breaks', { ends: 'broken' }, 'other side closed'],
  ['reply that breaks off', { body: { data: [1, 2, 3] }, ends: 'half' }, 'other side closed'],
  ['broken JSON', { body: '{"data":[' }, "The cloud's reply of 9 characters is no answer"],
  ['page', { type: 'text/html', body: 'Login' }, "The cloud's reply of 5 characters is no answer"],
])('%s: four attempts, then its text', async (_name, reply, text) => {
  answer = () => reply
  expect(await failureOf(client.post('/a', { x: 1 }))).toBe(text)
  expect(received.map(({ body }) => body)).toEqual(Array(4).fill('{"x":1}'))
  // The wait is 2 ** retryCount seconds for the counts 0, 1 and 2; the fourth attempt has count 3,
  // which equals `MAX_RETRIES`, and throws.
  expect(pauses).toEqual([1000, 2000, 4000])
})

test('a request may be answered with something else than an envelope', async () => {
  // Only a JSON content type has the text parsed, so this `success: false` is not looked at.
  answer = () => ({ type: 'text/plain', body: '{"success":false}' })
  expect(await client.request('/a')).toBe('{"success":false}')
  answer = () => ({ body: 'null' })
  expect(await client.request('/a')).toBeNull()
})

/** Winds the clock on while something waits for the cloud: 30 s end it, and not a moment less. */
async function outwait<Result>(waiting: Promise<Result>): Promise<Result> {
  await vi.advanceTimersByTimeAsync(29_999)
  // The race shows that the call is still open at 29,999 ms; the next millisecond reaches the
  // limit of 30,000.
  expect(await Promise.race([waiting, 'still waiting'])).toBe('still waiting')
  await vi.advanceTimersByTimeAsync(1)
  return waiting
}

/** Answers so from now on, and completes when the first call for the path has arrived. */
function answerWith(reply: Reply, awaited = '/a') {
  return new Promise<void>((resolve) => {
    answer = ({ path }) => {
      // Calls to other paths are refused, which is what drives the client to the refresh endpoint
      // when that is the awaited path.
      if (path !== awaited) return { status: 401, body: { message: 'expired' } }
      resolve()
      return reply
    }
  })
}

test.each(['never', 'stalls'] as const)(
  'a reply that %s ends the call after 30 s',
  async (ends) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const fetched = vi.spyOn(globalThis, 'fetch')
    const arrived = answerWith({ ends })
    const failure = failureOf(client.post('/a'))
    await arrived
    // Once `fetch` has resolved, the headers are there, so the time limit strikes while the body
    // is being read and not before.
    if (ends === 'stalls') await fetched.mock.results.at(-1)?.value
    expect(await outwait(failure)).toBe('请求超时，请稍后重试')
    expect([received.length, pauses]).toEqual([1, []])
  },
)

test('a server that tells of a time-out is not asked again', async () => {
  // The word is found inside 'timeouts', which is enough to replace the text and to skip the
  // retries.
  answer = () => ({ status: 504, body: { message: 'upstream timeouts' } })
  expect(await failureOf(client.post('/a'))).toBe('请求超时，请稍后重试')
  expect(received).toHaveLength(1)
})

test('a 401 is answered with one refresh for all, and the call goes on with the new token', async () => {
  client.setToken('old')
  answer = ({ path, headers }) => {
    if (path === REFRESH_ENDPOINT) return { body: { data: { token: 'new' } } }
    if (headers.authorization === 'Bearer new') return { body: { code: 200 } }
    // This text holds 'timeout' too, but a 401 is recognised first and leads to the refresh.
    return { status: 401, body: { message: 'login timeout' } }
  }
  const envelope = { code: 200 }
  expect(await Promise.all([client.post('/a'), client.post('/b')])).toEqual([envelope, envelope])
  const refreshes = received.filter(({ path }) => path === REFRESH_ENDPOINT)
  // The refused token is cleared before the refresh is sent, hence no authorization header on it.
  expect(refreshes.map(({ body, headers }) => [body, headers.authorization])).toEqual([
    ['{"device_unique_id":"","computer_name":"","os_type":""}', undefined],
  ])
  expect([client.getToken(), pauses]).toEqual(['new', []])
})

test('a late 401 costs only the token that it refuses', async () => {
  client.setToken('old')
  answer = ({ headers }) => {
    if (headers.authorization === 'Bearer new') return {}
    // The new token is in place before the refusal of the old one arrives. It must survive, and
    // the second attempt uses it without a refresh.
    client.setToken('new')
    return { status: 401 }
  }
  expect(await client.post('/a')).toEqual({})
  expect([received.map(({ path }) => path), client.getToken()]).toEqual([['/a', '/a'], 'new'])
})

test('a refresh that yields no token ends the call with the text of the 401', async () => {
  client.setToken('old')
  void answerWith({ body: {} }, REFRESH_ENDPOINT)
  expect(await failureOf(client.post('/a'))).toBe('expired')
  expect([received.length, client.isAuthenticated()]).toEqual([2, false])

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const asked = answerWith({ ends: 'never' }, REFRESH_ENDPOINT)
  const failure = failureOf(client.post('/a'))
  await asked
  // The refresh ran out of time, yet the caller gets the text of the refused call itself.
  expect(await outwait(failure)).toBe('expired')
})

test('one instance makes 100 attempts a minute', async () => {
  // The limit is measured with `performance`; `Date` is faked as well so that the system clock can
  // be set back below.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  answer = () => ({})
  for (let count = 0; count < 100; count++) await client.post('/a')
  expect(client.getStats()).toEqual({
    totalRequestsInWindow: 100,
    rateLimitRemaining: 0,
    isRateLimited: true,
  })
  vi.advanceTimersByTime(59_999)
  // The refused call throws before it is recorded or sent, so it neither reaches the server nor
  // prolongs the limit.
  expect(await failureOf(client.post('/a'))).toBe('Rate limit exceeded. Please try again later.')
  await newClient().post('/a')
  // Somebody sets the clock back: that must not make the minute longer.
  vi.setSystemTime(Date.now() - 60 * 60_000)
  // Now 60,000 ms have passed and the first 100 attempts drop out of the window. With the other
  // client's call that makes 100 + 1 + 1 requests.
  vi.advanceTimersByTime(1)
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
  // The logout fails on all its attempts, and the token is given up all the same.
  answer = () => ({ status: 500 })
  await client.logout()
  expect(client.getToken()).toBeUndefined()

  answer = () => ({ body: { data: { need_register_device: true, store_id: 3 } } })
  expect(await client.login({})).toEqual({
    ...{ need_register_device: true, store_id: 3, store_name: '', username: '' },
  })
  expect(client.getToken()).toBeUndefined()
})

// A login looks for its text in `error`, `msg` and then `message`, so 'locked' wins over 'M'. The
// reply itself passes as a success and only reading the token fails, after the retry loop, hence
// the single request.
test.each([
  [{ message: '登录成功' }, '登录失败：服务器响应格式错误，未返回有效令牌'],
  [{ message: 'M', msg: 'locked' }, 'locked'],
  [{}, '登录失败：服务器未返回有效令牌'],
])('a login without a token fails at once: %j', async (body, text) => {
  answer = () => ({ body })
  expect(await failureOf(client.login({}))).toBe(text)
  expect(received).toHaveLength(1)
})

const envelope = { success: false, code: 5, message: 'M' }

// Here `success` means that a whole JSON object came: an envelope that reports a failure, or one
// under status 500, still counts.
test.each<[string, Reply, object]>([
  [
    'an envelope, whatever it says',
    { body: envelope },
    { success: true, status: 200, body: envelope },
  ],
  ['one under any status', { status: 500, body: {} }, { success: true, status: 500, body: {} }],
  ['a redirect', { status: 302, location: '/', body: 'x' }, { success: false, status: 302 }],
  ['a page', { type: 'text/html', body: '<p>' }, { success: false, status: 200 }],
  ['a list', { body: [] }, { success: false, status: 200 }],
  [
    'half an envelope',
    { body: envelope, ends: 'half' },
    { success: false, error: 'other side closed' },
  ],
  ['nothing', { ends: 'broken' }, { success: false, error: 'other side closed' }],
])('a single call that meets %s gives it as a value', async (_name, reply, expected) => {
  answer = () => reply
  expect(await callCloud('/a', { x: 1 }, { token: 'T' })).toMatchObject(expected)
  expect(received).toMatchObject([
    { method: 'POST', path: '/a', body: '{"x":1}', headers: { authorization: 'Bearer T' } },
  ])
})

test('a single call ends when its caller wants it to', async () => {
  answer = () => ({ ends: 'never' })
  expect(await callCloud('/a', {}, { timeout: 1 })).toMatchObject({
    success: false,
    timedOut: true,
  })
  const signal = AbortSignal.abort(new Error('closing'))
  // `timedOut` is absent because the caller's signal ended the call, and the text is that of the
  // signal's own reason.
  expect(await callCloud('/a', {}, { signal })).toEqual({ success: false, error: 'closing' })
})

test('the failure of a call says why there was no connection', async () => {
  const { BASE_URL } = SHARED_API_CONFIG
  // Relies on nothing listening at this port. The expected text comes from the error beneath the
  // one that `fetch` throws.
  SHARED_API_CONFIG.BASE_URL = 'http://localhost:2'
  expect(await callCloud('/a', {})).toMatchObject({
    error: expect.stringMatching(/^connect ECONNREFUSED/),
  })
  SHARED_API_CONFIG.BASE_URL = BASE_URL
})
