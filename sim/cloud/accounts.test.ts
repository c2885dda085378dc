import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Cloud, startCloud } from '.'

let cloud: Cloud
beforeEach(async () => {
  cloud = await startCloud()
})
afterEach(() => cloud.stop())

async function ask(operation: string, body: object) {
  const response = await fetch(`${cloud.url}/auth/auto-auth/${operation}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ device_unique_id: 'a terminal', ...body }),
  })
  return response.json()
}

const lin = { username: '13900000000', password: 'demo1234' }
test.each([
  ['login', { ...lin, username: 'nobody' }, 'account_not_found'],
  ['login', { username: 'demo', password: 'x' }, 'wrong_password'],
  ['login', { ...lin, password: 'x' }, 'wrong_password_multi_store'],
  ['login', { ...lin, username: 'demo', store_id: 2002 }, 'store_mismatch'],
  ['login', { ...lin, username: 'lin_beimen', tenant_id: 1001 }, 'tenant_mismatch'],
  [
    'check-account',
    { username: 'lin_beimen', type: 'account', tenant_id: 1001 },
    'account_not_found_in_store',
  ],
])('%s of %o is refused', async (operation, body, error_code) => {
  expect(await ask(operation, body)).toMatchObject({ success: false, data: { error_code } })
})

test('of the accounts of a phone, the one of the chosen store logs in', async () => {
  const { data } = await ask('get-phone-stores', { phone: lin.username })
  expect(data.companies).toMatchObject([
    { tenant_id: 1001, stores: [{ store_id: 2001 }, { store_id: 2002 }] },
    { tenant_id: 1002, stores: [{ store_id: 2003 }] },
  ])
  const here = await ask('login', { ...lin, store_id: 2001 })
  expect(here.data.user).toMatchObject({ username: 'lin_daxue', store_id: 2001 })
  const elsewhere = await ask('login', { ...lin, store_id: 2003 })
  expect(elsewhere.data).toMatchObject({ need_swap_bind: true, store_id: 2003 })
})

test('a captcha serves for one code, and only the last code of a phone is good', async () => {
  async function sendCode(change: (picks: number[]) => number[] = (picks) => picks) {
    const { data } = await ask('get-captcha', {})
    const picks = data.target_icons.map((icon: string) => data.grid.indexOf(icon))
    const sent = { phone: lin.username, captcha_id: data.captcha_id, scene: 'login' }
    const send = () => ask('send-sms', { ...sent, selected_index: change(picks) })
    return { first: (await send()).success, second: (await send()).success }
  }
  const logIn = (sms_code = '') => ask('login-by-sms', { phone: lin.username, sms_code })

  expect(await sendCode((picks) => picks.slice(1))).toEqual({ first: false, second: false })
  expect(await sendCode((picks) => picks.reverse())).toEqual({ first: true, second: false })
  const [old] = cloud.store.sms_codes
  expect((await logIn(old?.code)).success).toBe(true)
  expect((await logIn(old?.code)).success).toBe(true)
  await sendCode()
  expect((await logIn(old?.code)).success).toBe(false)
  expect((await logIn(cloud.store.sms_codes.at(-1)?.code)).success).toBe(true)
})
