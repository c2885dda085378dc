import { beforeEach, expect, test } from 'vitest'
import { keptRecord } from '../browser-storage'
import { t } from '../i18n'
import { hearToasts } from '../test-tools/hear-toasts'
import { setUpPage } from '../test-tools/test-page'
import { useOnboardingStore } from './onboarding'

const CHECK = '/auth/tenant/check-user'

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
let toasts: string[]
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  toasts = hearToasts()
})

test('the position moves within its bounds, and is kept at each move', async () => {
  const store = useOnboardingStore()
  const back: boolean[] = []
  await store.prevStep()
  // `back[step]` is read before the move, so it belongs to that step. The sixth `nextStep` stands
  // at 5 and does nothing.
  for (let step = 0; step <= 5; step += 1) {
    back.push(store.canGoBack())
    await store.nextStep()
  }
  expect([store.currentStep, back]).toEqual([5, [false, false, true, true, false, true]])
  // Five real moves make five saves: `prevStep` at 0 and `nextStep` at 5 send nothing.
  expect(main.sentTo('set-onboarding-state')).toHaveLength(5)

  await store.setStep(1)
  await store.setTenantConfirmSubStep('select')
  expect(store.canGoBack()).toBe(true)
  await store.prevStep()
  expect([store.currentStep, store.tenantConfirmSubStep]).toEqual([1, 'verify'])

  await store.skipStep(2)
  // The repeated skip is saved as well, but adds no second 2 to the list.
  await store.skipStep(2)
  expect(store.isPrinterSkipped).toBe(false)
  await store.skipStep(4)
  const kept = {
    skipped_all: false,
    current_step: 1,
    sub_step: 'login',
    register_step: 0,
    tenant_confirm_sub_step: 'verify',
    skipped_steps: [2, 4],
    printer_skipped: true,
    prompt_dismissed_at: null,
  }
  expect(main.sentTo('set-onboarding-state').at(-1)).toEqual([kept])
  // The reset empties the memory and leaves the kept position alone, which is why loading restores
  // step 1 and both skips.
  store.reset()
  expect([store.currentStep, store.skippedSteps, store.isPrinterSkipped]).toEqual([0, [], false])
  await store.loadState()
  expect([store.currentStep, store.skippedSteps, store.isPrinterSkipped]).toEqual([1, [2, 4], true])
})

test.each([
  ['a phone that is too short', { phone: '1380000000' }, 'warning: 请输入'],
  ['a code that is too short', { smsCode: '13579' }, 'warning: 请输入'],
])('%s is never sent', async (_, typed, toast) => {
  const store = useOnboardingStore()
  // `typed` comes last and spoils one of two valid fields: ten digits instead of eleven, or five
  // instead of six.
  Object.assign(store.tenantConfirmData, { phone: '13800000000', smsCode: '135790' }, typed)
  expect(await store.verifyPhoneAndGetTenants()).toEqual({ ok: false })
  expect([cloud.asked, toasts]).toEqual([[], [expect.stringContaining(toast)]])
})

const own = { tenant_id: 12, fullname: '青石', role: 'boss' }
const employer = { tenant_id: 13, fullname: '南山', role: 'emp' }

// An employee and a newcomer are accepted by the cloud but own no company, so they get `noTenant`
// and no toast. The last two rows are failures and do get one.
test.each([
  ['a merchant', { code: 200, data: { erp_tenants: [employer, own] } }, { ok: true }],
  ['an employee', { code: 200, data: { erp_tenants: [employer] } }, { ok: false, noTenant: true }],
  ['a newcomer', { success: true, data: null }, { ok: false, noTenant: true }],
  ['an answer that says neither yes nor no', { data: {} }, { ok: false }],
  ['a refusal', { success: false, message: '验证码错误' }, { ok: false }],
])('the phone of %s', async (_, reply, result) => {
  const store = useOnboardingStore()
  Object.assign(store.tenantConfirmData, { phone: '13800000000', smsCode: '135790' })
  cloud.replies[CHECK] = reply as never
  expect(await store.verifyPhoneAndGetTenants()).toEqual(result)
  const isFailure = !('noTenant' in result || result.ok)
  // The default serves the row whose reply carries no message.
  const { message = t('forgotPassword.verifyFailed') } = reply as { message?: string }
  expect(toasts).toEqual(isFailure ? [`error: ${message}`] : [])
})

test('the chosen company is recorded with the stores that can be named', async () => {
  const store = useOnboardingStore()
  // Store a has its id as a text, b uses the other field names, c lacks a name and d lacks an id.
  // The first two remain, with numeric ids.
  const stores = {
    a: { store_id: '5', store_name: '大学路店' },
    b: { id: 6, name: '车站店' },
    c: { store_id: 7 },
    d: { store_name: '无号店' },
  }
  Object.assign(store.tenantConfirmData, { phone: '138', tenants: [employer, { ...own, stores }] })
  await store.confirmTenant()
  expect([store.currentStep, toasts]).toEqual([0, [`warning: ${t('login.selectCompany')}`]])
  // The text '12' finds the numeric `tenant_id` 12, and is recorded as it was chosen.
  store.tenantConfirmData.selectedTenantId = '12'
  await store.confirmTenant()
  expect(store.currentStep).toBe(1)
  expect(keptRecord('onboarding_tenant_info')).toEqual({
    tenant_id: '12',
    tenant_name: '青石',
    role: 'boss',
    stores: [
      { store_id: 5, store_name: '大学路店' },
      { store_id: 6, store_name: '车站店' },
    ],
    phone: '138',
  })
})

test('only a marker that cannot be written keeps the wizard from its end', async () => {
  const store = useOnboardingStore()
  // Neither of these two failures reaches the caller: one is logged by `saveState`, the other by
  // `complete`.
  main.instead('set-onboarding-state', { error: 'disk full' })
  main.instead('clear-reinstall-marker', { error: 'in use' })
  await store.complete()
  expect(store.shouldShowOnboarding).toBe(false)
  main.instead('set-onboarding-completed', { error: 'disk full' })
  await expect(store.complete()).rejects.toThrow('disk full')
})
