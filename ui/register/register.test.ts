/*
 * Leads `useRegistration` from the phone check to the form, inside a component and against a cloud
 * whose replies the tests set. The clock is fake, so the pause of 1200 ms before a newcomer's
 * account is made passes only when a test moves it. Between those moves the tests go back, leave
 * or check again, then compare the step reached with the requests the cloud received.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { keepText, keptText } from '../browser-storage'
import { FORM, IDENTITY, PHONE, REGISTERING } from '../onboarding/register/stages'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useRegistration } from './useRegistration'

const CHECK = '/auth/tenant/check-user'
const REGISTER = '/auth/tenant/register-com-user'

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
  vi.useFakeTimers()
  cloud.replies[REGISTER] = { code: 200, data: { user_id: 7, access_token: 'merchant' } }
})

async function identify(check: object) {
  cloud.replies[CHECK] = { code: 200, data: check }
  const { result: flow, leave } = inComponent(() => useRegistration(() => null))
  // Both must have their full length, or `verify` warns and never asks the cloud.
  Object.assign(flow.phoneForm, { phone: '13811112222', verifyCode: '123456' })
  await flow.verify.run()
  return { flow, leave }
}
const registrations = () => cloud.bodiesOf(REGISTER).length

test('a newcomer gets his account by himself', async () => {
  const { flow } = await identify({ user_type: 'new' })
  expect(flow.step.value).toBe(IDENTITY)
  await vi.advanceTimersByTimeAsync(1200)
  expect([flow.step.value, keptText('access_token')]).toEqual([FORM, 'merchant'])
})

test('going back in time, or leaving, registers nobody', async () => {
  const { flow } = await identify({ user_type: 'new' })
  expect(flow.back()).toBe(true)
  await vi.advanceTimersByTimeAsync(600)
  await flow.verify.run()
  // The clock now stands at 1200 ms, where the first count ends. The step is IDENTITY again, so
  // only the newer count keeps it from registering; that one runs until 1800 ms.
  await vi.advanceTimersByTimeAsync(600)
  expect([flow.step.value, registrations()]).toEqual([IDENTITY, 0])

  const { leave } = await identify({ user_type: 'new' })
  leave()
  await vi.advanceTimersByTimeAsync(600)
  expect(registrations()).toBe(1) // the one who stayed
})

test('an account that comes after the page was left takes no login’s place', async () => {
  const { flow, leave } = await identify({ user_type: 'zombie' })
  keepText('access_token', 'operator')
  // Not awaited, so that the page can be left while the request is under way.
  const late = flow.comeBack.run('reuse')
  expect(flow.step.value).toBe(REGISTERING)
  leave()
  await late
  expect([registrations(), keptText('access_token')]).toEqual([1, 'operator'])
})

test('whoever goes back while his account is made gets one, and is led on', async () => {
  const { flow } = await identify({ user_type: 'new' })
  let answer = () => {}
  const held = new Promise<void>((resolve) => (answer = resolve))
  cloud.replies[REGISTER] = async () => {
    await held
    return { code: 200, data: { user_id: 7 } }
  }
  await vi.advanceTimersByTimeAsync(1200)
  flow.back()
  // Does nothing, as the registration still holds the shared action group: that is why CHECK is
  // counted once at the end.
  await flow.verify.run()
  expect([flow.step.value, flow.actions.busy]).toEqual([PHONE, true])
  answer()
  await vi.advanceTimersByTimeAsync(1200)
  expect([flow.step.value, registrations(), cloud.bodiesOf(CHECK).length]).toEqual([FORM, 1, 1])
})

// IDENTITY at the end means that the choice was refused before `register` began, since that moves
// on to REGISTERING and ends at FORM or PHONE. In the first row the check itself fails, and the
// step never leaves PHONE.
test.each([
  [{ user_type: 'new', mobile_occupied: 1 }, undefined, PHONE],
  [{ user_type: 'zombie', mobile_occupied: 1 }, 'new', IDENTITY],
  [{ user_type: 'zombie', mobile_reuse_blocked: true }, 'reuse', IDENTITY],
  [{ user_type: 'zombie', mobile_occupied: 1 }, 'reuse', FORM],
] as const)(
  'a phone that is %j and comes back as %s ends at step %i',
  async (check, option, step) => {
    const { flow } = await identify(check)
    if (option) await flow.comeBack.run(option)
    expect(flow.step.value).toBe(step)
  },
)

test('back leads from the form to the choice, else to the phone, and from there away', async () => {
  const { flow } = await identify({ user_type: 'zombie' })
  await flow.comeBack.run('reuse')
  flow.back()
  expect([flow.step.value, flow.merchant.zombieChoice]).toEqual([IDENTITY, null])
  flow.back()
  // The step is read before the last `back`, which changes nothing at the phone.
  expect([flow.step.value, flow.back()]).toEqual([PHONE, false])
})
