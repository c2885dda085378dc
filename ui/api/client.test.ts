/*
 * Checks how requests to the business API travel, what their replies mean and what a refusal does
 * to the login kept in the browser. Each test prepares replies in a simulated cloud or main
 * process, calls the API functions of the page and then looks at the result, the recorded requests
 * and the stored values. Requests that create something have to go through the main process,
 * others through `fetch`, and both must give the same result for the same reply.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { keepRecord, keepText, keptRecord, keptText } from '../browser-storage'
import { useUserStore } from '../stores/user'
import { setUpPage } from '../test-tools/test-page'
import { getPhoneStores } from './account'
import { apiCreate, apiPost, apiRequest } from './client'
import { openStore, registerComUser } from './merchants'
import { createGuestPrinter, createPhotoPrinter, createPrinter } from './printers'
import { errorCodeOf, RequestError } from './request-error'
import { bindTerminal, login } from './sign-in'
import { hasRecentReinstallBind } from './switches'
import { getFileConfig } from './terminal'

/**
 * Only a typed placeholder: both are undefined until `beforeEach` fills them, so nothing may use
 * them outside a test.
 */
let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  // Some tests below switch to fake timers and do not switch back. Doing it here, before the page
  // is set up, lets each test start on real time.
  vi.useRealTimers()
  ;({ main, cloud } = await setUpPage())
})

/**
 * Turns a rejection into a value: undefined for success, else the error, so that one table can
 * hold both outcomes.
 */
const failureOf = (path: string, send: typeof apiCreate = apiPost) =>
  send(path, {}).then(
    () => undefined,
    (error: RequestError) => error,
  )

// Only the number 200 or an absent code is a yes, so the text '200' fails. An unreadable body
// still gives 'HTTP 500' with a bad status, but counts as a network error with a good one, where
// the data itself was needed. The body `null` becomes an empty record, which has no code and
// therefore succeeds.
test.each([
  [{ code: 0, data: 1 }, undefined],
  [{ data: 1 }, undefined],
  [{ success: true, code: 200 }, undefined],
  [{ code: '200' }, '请求失败'],
  [{ code: 500, msg: 'no paper' }, 'no paper'],
  [{ success: false, message: 'no', msg: 'x' }, 'no'],
  [{ status: 500, body: 'not JSON' }, 'HTTP 500'],
  [{ status: 200, body: 'null' }, undefined],
  [{ status: 502, body: { error: 'away' } }, 'away'],
  [{ status: 200, body: '<html>' }, '网络错误，请检查网络连接'],
  ['unreachable', '网络错误，请检查网络连接'],
] as const)('the reply %j means %s', async (reply, message) => {
  cloud.replies['/a'] = reply as never
  const failure = await failureOf('/a')
  expect(failure?.message).toBe(message)
  if (failure) expect(failure).toBeInstanceOf(RequestError)
  // It means the same when the main process brings it.
  expect(await failureOf('/a', apiCreate)).toEqual(failure)
})

test('what makes something in the cloud never travels by the browser, which may send it twice', async () => {
  main.instead('create-in-cloud', {
    value: { success: true, status: 422, text: '{"message":"no"}' },
  })
  keepText('access_token', 'mine')
  const record = { name: 'Laser' } as never
  const creations = [
    openStore(record),
    openStore(record, 'https://open-store.olvane.example?access-token=a'),
    registerComUser(record),
    createPrinter(record),
    createGuestPrinter(record),
    createPhotoPrinter(record),
  ]
  // Waits for all of them although each one fails. One that succeeded would leave `false` in the
  // list and break the comparison.
  const outcomes = await Promise.allSettled(creations)
  expect(outcomes.map((outcome) => outcome.status === 'rejected' && outcome.reason)).toEqual(
    creations.map(() => expect.objectContaining({ message: 'no', status: 422 })),
  )
  expect(cloud.asked).toEqual([])
  expect(main.sentTo('create-in-cloud')).toHaveLength(creations.length)
  // The address is made absolute in the page, as the relative one means something only next to
  // `location`. The token goes bare, without the prefix that `fetch` requests put before it.
  expect(main.sentTo('create-in-cloud')[0]).toEqual([
    {
      address: new URL('/__api/auth/tenant/open-store', location.href).href,
      body: '{"name":"Laser"}',
      token: 'mine',
    },
  ])
})

test('what is null counts as absent, or it would stop whoever shows a name', async () => {
  cloud.replies['/a'] = { data: [null, { store_name: null, stores: [1, null, 0] }] }
  // The parser works from the inside out: a null property is dropped at once, a null entry when
  // its list is filtered. The 0 stays, as only undefined is removed. `toStrictEqual` is needed
  // because `toEqual` would overlook a `store_name` left as undefined.
  expect((await apiPost('/a')).data).toStrictEqual([{ stores: [1, 0] }])
})

test('neither a silent cloud nor a reply that breaks off keeps anybody waiting', async () => {
  vi.useFakeTimers()
  cloud.replies['/a'] = 'silent'
  // Started without `await`, since the time limit runs on the fake clock, which moves only on the
  // next line.
  const silent = failureOf('/a')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await silent).toMatchObject({ status: undefined, data: undefined })

  // Here the reply begins at once but its text never comes. Reading it has a time limit of its
  // own, and the abort rejects with the signal's reason, an `Error`, which is why the network
  // message appears.
  vi.stubGlobal('fetch', async (_address: string, { signal }: RequestInit) => ({
    ok: true,
    text: () =>
      new Promise((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason))),
  }))
  const half = failureOf('/a')
  await vi.advanceTimersByTimeAsync(30_000)
  expect((await half)?.message).toBe('网络错误，请检查网络连接')
})

test('a refused login ends, but no newer one, and none over a wrong password', async () => {
  vi.useFakeTimers()
  const kept = () => keptText('access_token')
  const refusal = { code: '401', message: 'expired' } as never
  Object.assign(cloud.replies, { '/a': refusal, '/auth/auto-auth/login': refusal })
  keepText('access_token', 'old')

  await failureOf('/auth/auto-auth/login')
  expect(kept()).toBe('old')
  location.hash = '#/print'
  // The request left with 'old', and the token has changed by the time it is refused. Only the
  // login that was sent may be ended, so 'new' has to survive.
  cloud.replies['/a'] = () => {
    keepText('access_token', 'new') // somebody logs in meanwhile
    return refusal
  }
  await failureOf('/a')
  expect(kept()).toBe('new')

  // With no readable body the status 401 alone must be enough. Two refusals at once must do no
  // more than one.
  cloud.replies['/a'] = { status: 401, body: 'not JSON' }
  await Promise.all([failureOf('/a'), failureOf('/a')])
  // The token goes at once, the change of page comes a moment later on the timer, hence the two
  // checks of the hash.
  expect([kept(), location.hash]).toEqual(['', '#/print'])
  await vi.advanceTimersByTimeAsync(100)
  expect(location.hash).toBe('#/login')
})

test('the wizard goes on without a login that the cloud refuses', async () => {
  keepText('access_token', 'left by the store that was opened before the power cut')
  const terminal = { terminal_id: 31, tenant_id: 12, store_id: 22 }
  keepRecord('terminalInfo', terminal)
  location.hash = '#/onboarding'
  const user = useUserStore()
  const refusal = { status: 401, body: { code: 401 } }
  // Refuses whatever carries a token and gives the proper reply to the rest, so success proves
  // that the request went without one.
  const only = (reply: object) => () => (cloud.asked.at(-1)?.token ? refusal : reply) as never
  cloud.replies['/print/terminal-bind/bind'] = only({ code: 200 })
  // The first attempt carries the leftover token and fails, but clears it; the same call then goes
  // through. The terminal's record and the wizard's page must outlast that.
  await expect(bindTerminal({})).rejects.toThrow()
  await bindTerminal({})
  expect([user.isLoggedIn, keptRecord('terminalInfo'), location.hash]).toEqual([
    false,
    terminal,
    '#/onboarding',
  ])
})

test('whose terminal this is can be read in spite of a login that has ended', async () => {
  keepText('access_token', 'old')
  // An answer with data is possible only without a token, though one is kept. The request has to
  // leave it out and must not delete it either.
  cloud.replies['/print/file-config/get-config'] = () =>
    cloud.asked.at(-1)?.token ? { code: 401 } : { code: 200, data: { store_id: 22 } }
  expect((await getFileConfig('d')).data).toEqual({ store_id: 22 })
  expect(keptText('access_token')).toBe('old')
})

test('a login takes the terminal along and brings its switches back', async () => {
  // One hour ago lies within the day that counts as a fresh reinstallation, hence `reinstall: 1`
  // in the body below and the clearing after the login.
  main.instead('get-reinstall-bind', { value: String(Date.now() - 3_600_000) })
  // Switches come as numbers or as text. '0' has to become false, although a text that is not
  // empty counts as true in JavaScript.
  cloud.replies['/auth/auto-auth/login'] = {
    code: 200,
    data: {
      token: 'secret',
      user: { tenant_id: 1001, store_id: 2001 },
      terminal_id: 3001,
      switch_config: { is_dark: 1, is_voice: '0' },
    },
  }
  await login({ username: 'demo', password: 'demo1234' })
  expect(cloud.bodiesOf('/auth/auto-auth/login')).toEqual([
    {
      username: 'demo',
      password: 'demo1234',
      force_bind: 0,
      device_unique_id: 'd0'.repeat(32),
      computer_name: 'SHOP-PC',
      os_type: 'Windows',
      auto_start: 1,
      is_dark: 0,
      minimize_to_tray: 1,
      check_update_on_startup: 1,
      is_voice: 1,
      reinstall: 1,
    },
  ])
  // What the cloud does not name stays as it is.
  expect(main.sentTo('update-app-config')).toContainEqual([{ is_dark: true, is_voice: false }])
  expect(main.sentTo('clear-reinstall-bind')).toHaveLength(1)
  expect(main.sentTo('save-uninstall-config')[0]).toMatchObject([
    { tenant_id: 1001, store_id: 2001 },
  ])
  // The ids arrived as numbers and are kept as text.
  expect(JSON.parse(localStorage.getItem('terminalInfo') ?? '')).toEqual({
    terminal_id: '3001',
    tenant_id: '1001',
    store_id: '2001',
    device_unique_id: 'd0'.repeat(32),
  })
})

test('damaged local settings neither speak nor listen', async () => {
  const config = await main.bridge.getLocalConfig()
  // The settings stay readable and only the mark is added, so it is the mark alone that keeps the
  // switches from being sent or changed.
  main.instead('get-local-config', { value: config && { ...config, __config_corrupted: true } })
  cloud.replies['/auth/auto-auth/login'] = { code: 200, data: { switch_config: { is_dark: true } } }
  await login({ username: 'demo', password: 'x' })
  expect(cloud.bodiesOf('/auth/auto-auth/login')[0]).not.toHaveProperty('is_dark')
  expect(main.sentTo('update-app-config').flat()).not.toContainEqual({ is_dark: true })
})

test('a terminal counts as started over for a day', async () => {
  // At 25 hours the day is over: the answer is no, and the outdated mark is cleared as well.
  main.instead('get-reinstall-bind', { value: String(Date.now() - 25 * 3_600_000) })
  expect(await hasRecentReinstallBind()).toBe(false)
  expect(main.sentTo('clear-reinstall-bind')).toHaveLength(1)
})

test('an agent is asked at its own address, with the token from there', async () => {
  const request = { phone: '1', sms_code: '2', user_type: 'new', choice: 'new' } as never
  // `%2B` stands for a plus sign, which has to reach the body decoded, as 'a+b'. The default path
  // is put behind the agent's own `/x`; a path given as third argument is used instead, and a
  // missing token is sent as empty text.
  await openStore(request, 'https://open-store.olvane.example/x?access-token=a%2Bb')
  await openStore(request, 'https://open-store.olvane.example', '/own/path')
  expect(cloud.asked.map(({ path, body }) => [path, body.access_token])).toEqual([
    ['/x/activity/coupon/qvd-open-store', 'a+b'],
    ['/own/path', ''],
  ])
})

test('an account is asked for rather than its phone', async () => {
  // The phone is given as well, but the account wins. The tenant 0 names nothing, so its field is
  // left out.
  await getPhoneStores('13800000000', 0, 'demo')
  const [body] = cloud.bodiesOf('/auth/auto-auth/get-phone-stores')
  expect([body?.username, body?.phone, body?.tenant_id]).toEqual(['demo', undefined, undefined])
})

test('a refusal tells its code wherever it stands', async () => {
  cloud.replies['/a'] = { code: 400, data: { error_code: 'inside' } }
  expect(errorCodeOf(await failureOf('/a'))).toBe('inside')
  cloud.replies['/a'] = { status: 400, body: { error_code: 'beside' } }
  expect(errorCodeOf(await failureOf('/a'))).toBe('beside')
  expect(errorCodeOf(new Error('other'))).toBe('')
  // '/a' still refuses, so the call fails, but what counts is the header: the caller's headers are
  // spread last and win over the page's own.
  await expect(apiRequest('/a', { headers: { Authorization: 'mine' } })).rejects.toThrow()
  expect(cloud.asked.at(-1)?.token).toBe('mine')
})
