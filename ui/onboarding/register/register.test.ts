/*
 * Tests how a phone and its code lead to a merchant's account. The check tells who the phone
 * belongs to, and that decides whether registration runs by itself, waits for a choice, offers
 * existing companies or does not happen. Progress is read from registerStep in the wizard's store,
 * and the requests show what was really sent. Fake timers stand for the pause in which the
 * operator reads the result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useActionGroup } from '../../actions'
import { useOnboardingStore } from '../../stores/onboarding'
import { inComponent } from '../../test-tools/in-component'
import { setUpPage } from '../../test-tools/test-page'
import { FORM, IDENTITY, PHONE } from './stages'
import { useRegisterPhoneVerify } from './useRegisterPhoneVerify'

const CHECK = '/auth/tenant/check-user'
const REGISTER = '/auth/tenant/register-com-user'

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
  // Registration succeeds unless a test replaces this answer.
  cloud.replies[REGISTER] = ok({ user_id: 5, access_token: 'token' })
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

/**
 * Wraps data in the envelope of a successful cloud answer.
 */
const ok = (data: object) => ({ success: true, data })
const company = { tenant_id: 7, fullname: '青石' }

/**
 * Fills in a phone and a code of full length, without which verifying would stop at a warning.
 */
function open() {
  const { result: page } = inComponent(() => useRegisterPhoneVerify(useActionGroup()))
  Object.assign(page.phoneForm, { phone: '13811112222', verifyCode: '135790' })
  return page
}

test('a newcomer gets his account by himself, after time to read', async () => {
  const onboarding = useOnboardingStore()
  cloud.replies[CHECK] = ok({ user_type: 'new' })
  const page = open()
  // Not awaited, because the run pauses on a fake timer and would never end before the clock is
  // moved.
  void page.verify.run()
  // One millisecond before the pause of 1200 ends the step is still IDENTITY and nothing is
  // registered; the next one starts the registration.
  await vi.advanceTimersByTimeAsync(1199)
  expect([onboarding.registerStep, cloud.bodiesOf(REGISTER)]).toEqual([IDENTITY, []])
  await vi.advanceTimersByTimeAsync(1)
  expect(cloud.bodiesOf(REGISTER)).toEqual([
    { phone: '13811112222', sms_code: '135790', user_type: 'new', choice: '' },
  ])
  expect(onboarding.registerStep).toBe(FORM)
  expect(localStorage.getItem('access_token')).toBe('token')
  expect(cloud.bodiesOf('/auth/tenant/get-erp-stores')).toEqual([{ user_id: 5 }])
})

// The first case is of type 'new' and would register by itself, but an occupied number has to stop
// it. All three stay at PHONE with the button free again.
test.each([
  { who: 'a number of another merchant', check: ok({ user_type: 'new', mobile_occupied: 1 }) },
  { who: 'a wrong code', check: { success: false, message: '验证码错误' } },
  { who: 'no answer', check: 'unreachable' as const },
])('$who registers nobody', async ({ check }) => {
  const onboarding = useOnboardingStore()
  cloud.replies[CHECK] = check
  const page = open()
  await page.verify.run()
  // Well past the reading time, so a registration that was merely delayed would show up.
  await vi.advanceTimersByTimeAsync(5000)
  expect([onboarding.registerStep, page.verify.busy]).toEqual([PHONE, false])
  expect(cloud.bodiesOf(REGISTER)).toEqual([])
})

test('a refused registration leads back to the phone, which can be checked again', async () => {
  const onboarding = useOnboardingStore()
  cloud.replies[CHECK] = ok({ user_type: 'new' })
  // The step has already moved on when the registration fails, so it must be set back. The phone
  // and code are kept, which leaves the check available.
  cloud.replies[REGISTER] = { status: 500 }
  const page = open()
  void page.verify.run()
  await vi.advanceTimersByTimeAsync(1200)
  expect([onboarding.registerStep, page.canVerifyPhone.value]).toEqual([PHONE, true])
})

// An occupied number rules out a new account, and a blocked one rules out the old. The barred
// option sends nothing and leaves the other open; 'reuse' is sent as 'reuse_erp'.
test.each([
  { barred: { mobile_occupied: true }, option: 'new', other: 'reuse', choice: 'reuse_erp' },
  { barred: { mobile_reuse_blocked: true }, option: 'reuse', other: 'new', choice: 'new' },
] as const)('who was away for long and may not take "$option" takes "$other"', async (way) => {
  cloud.replies[CHECK] = ok({ user_type: 'zombie', user_id: 4, ...way.barred })
  const page = open()
  await page.verify.run()
  await page.takeZombieOption.run(way.option)
  expect(cloud.bodiesOf(REGISTER)).toEqual([])
  await page.takeZombieOption.run(way.other)
  expect(cloud.bodiesOf(REGISTER)).toMatchObject([{ user_type: 'zombie', choice: way.choice }])
})

test('a merchant is shown his own companies, and can go and pick one', async () => {
  const onboarding = useOnboardingStore()
  await onboarding.setSubStep('register')
  // Company 8 is dropped because he is only an employee there, which leaves 7.
  cloud.replies[CHECK] = ok({
    user_type: 'old',
    erp_tenants: [{ tenant_id: 8, role: 'emp' }, company],
  })
  const page = open()
  await page.verify.run()
  expect(page.merchant.erpTenants).toEqual([company])
  // Picking a company means leaving the registration for the login's own verification step.
  await page.goToTenantSelect.run()
  expect([onboarding.subStep, onboarding.tenantConfirmSubStep]).toEqual(['login', 'verify'])
})

test.each([
  ['135790', 1],
  ['13579', 0],
])(
  'the phone of the last step with the code %s is checked %i times by itself',
  async (smsCode, times) => {
    const onboarding = useOnboardingStore()
    Object.assign(onboarding.tenantConfirmData, { phone: '13811112222', smsCode })
    // This mark asks for the automatic check, yet it counts only with a complete code: 135790 has
    // six digits and is checked, 13579 has five and is not.
    onboarding.noTenantAutoVerify = true
    cloud.replies[CHECK] = ok({ user_type: 'old' })
    open().begin()
    await vi.advanceTimersByTimeAsync(0)
    expect(cloud.bodiesOf(CHECK)).toHaveLength(times)
  },
)
