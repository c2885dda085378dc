/*
 * Walks through a password reset by phone over HTTP against one running cloud, planting the SMS
 * codes in its store and reading the accounts back from there.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Cloud, startCloud } from '.'

let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud()
})
afterAll(() => cloud.stop())

async function ask(operation: string, body: object) {
  const response = await fetch(`${cloud.url}/auth/password-reset/${operation}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  })
  return response.json()
}

test('the last code proves the phone, and the proof is good for one new password', async () => {
  const phone = '13900000000'
  for (const code of ['111111', '222222'])
    cloud.store.sms_codes.push({ phone, code, scene: 'reset' })
  // Neither an unknown code nor the superseded first one is accepted, and these attempts must not
  // use up the valid code.
  for (const code of ['333333', '111111']) {
    expect(await ask('verify-sms-code', { phone, code })).toMatchObject({ success: false })
  }
  const { data } = await ask('verify-sms-code', { phone, code: '222222' })
  const set = (password: string) =>
    ask('reset-password-by-phone', {
      phone_token: data.phone_token,
      new_password: password,
      confirm_password: password,
      store_id: 2002,
    })
  // The answer of the first was lost.
  const answers = [await set('secret'), await set('secret'), await set('another')]
  // Repeating the same password with a used proof still succeeds, but a different one is refused.
  expect(answers.map(({ success }) => success)).toEqual([true, true, false])
  // Three accounts share this phone and start with `demo1234`; `store_id` 2002 picks the one that
  // changes.
  const changed = cloud.store.accounts.filter(({ password }) => password !== 'demo1234')
  expect(changed).toMatchObject([{ username: 'lin_chezhan', password: 'secret' }])
})
