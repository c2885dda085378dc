import { beforeEach, expect, test, vi } from 'vitest'
import { hearToasts } from '../test-tools/hear-toasts'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useForgotPasswordFlow } from './useForgotPasswordFlow'
import { useResetTargets } from './useResetTargets'

const QUERY = '/auth/password-reset/query-reset-targets'
const VERIFY = '/auth/password-reset/verify-sms-code'
const RESET = '/auth/password-reset/reset-password-by-phone'
const PHONE = '13900000000'

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
})
const open = () =>
  inComponent(() => {
    const account = useResetTargets()
    return { account, flow: useForgotPasswordFlow(account) }
  }).result

const target = (tenant_id: number, ...stores: number[]) => ({
  tenant_id,
  tenant_name: `company ${tenant_id}`,
  stores: stores.map((id) => ({ id, name: `store ${id}` })),
})
const found = (targets: object[], auto_select?: object) => ({
  code: 200,
  data: { targets, auto_select },
})

test('company and store stay in step with what was found', async () => {
  const { account } = open()
  const { targets } = account
  const chosen = () => [targets.selectedTenantId, targets.selectedStoreId]
  cloud.replies[QUERY] = found([target(1, 11, 12), target(2, 21)])
  await account.queryResetTargetsData(PHONE)
  expect([chosen(), account.showCompanySelect.value]).toEqual([[1, 11], true])
  account.selectTenant(2)
  expect([chosen(), account.lockedCompany.value]).toEqual([[2, 21], 'company 2'])
  cloud.replies[QUERY] = found([target(1, 11, 12)], { tenant_id: 1, store_id: '12' })
  await account.queryResetTargetsData(PHONE)
  expect(chosen()).toEqual([1, 12])
  account.forgetTargets()
  expect([chosen(), account.currentStoreOptions.value]).toEqual([[undefined, undefined], []])
})

test('a terminal of one company offers no other', async () => {
  const { account } = open()
  cloud.replies['/print/file-config/get-config'] = {
    code: 200,
    data: { company_name: 'company 2', tenant_id: 2, store_id: 21 },
  }
  await account.loadDeviceBoundTenant()
  expect(account.lockedCompany.value).toBe('company 2')
  cloud.replies[QUERY] = found([target(1, 11), target(2, 21, 22)])
  await account.queryResetTargetsData(PHONE)
  expect(account.targets.resetTargets).toEqual([target(2, 21, 22)])
  expect(account.showCompanySelect.value).toBe(false)
  expect(cloud.bodiesOf(QUERY)[0]).toMatchObject({ phone: PHONE, tenant_id: 2 })
})

test('a terminal whose company is known late asks for its own accounts, and tells nothing once left', async () => {
  const CONFIG = '/print/file-config/get-config'
  const { result, leave } = inComponent(() => {
    const account = useResetTargets()
    return { account, flow: useForgotPasswordFlow(account) }
  })
  const { account, flow } = result
  flow.form.phone = PHONE
  cloud.replies[QUERY] = found([target(1, 11), target(2, 21)])
  cloud.replies[CONFIG] = async () => {
    await account.queryResetTargetsData(PHONE)
    return { code: 200, data: { company_name: 'company 2', tenant_id: 2, store_id: 21 } }
  }
  await flow.start()
  expect([account.targets.selectedStoreId, account.lockedCompany.value]).toEqual([21, 'company 2'])

  const toasts = hearToasts()
  cloud.replies[QUERY] = 'unreachable'
  const late = account.queryResetTargetsData(PHONE)
  leave()
  await late
  expect(toasts).toEqual([])
})

test('a number typed while the code is checked is not the one whose password is set', async () => {
  const { account, flow } = open()
  Object.assign(flow.form, { phone: PHONE, smsCode: '123456' })
  cloud.replies[QUERY] = found([target(3, 31)])
  cloud.replies[VERIFY] = async () => {
    flow.form.phone = '13700000000'
    await account.queryResetTargetsData(flow.form.phone)
    return { code: 200, data: { phone_token: 'proof' } }
  }
  await flow.verify.run()
  expect([flow.stage.value, account.targets.selectedStoreId]).toEqual(['password', undefined])
})

test('an answer for a number that was changed gives nobody a new password', async () => {
  const { account, flow } = open()
  let answer = () => {}
  const held = new Promise<void>((resolve) => (answer = resolve))
  const { fetch } = cloud
  vi.stubGlobal('fetch', async (address: string, options: RequestInit) => {
    const reply = await fetch(address, options)
    if (address.endsWith(QUERY)) await held
    return reply
  })
  cloud.replies[QUERY] = found([target(1, 11)])
  const late = account.queryResetTargetsData(PHONE)
  Object.assign(flow.form, { phone: '13700000000', smsCode: '123456' })
  cloud.replies[VERIFY] = { code: 200, data: { phone_token: 'proof' } }
  await flow.verify.run()
  answer()
  await late
  Object.assign(flow.passwordForm, { newPassword: ' secret ', confirmPassword: ' secret ' })
  cloud.replies[RESET] = { success: false, message: 'again' }
  await flow.submitNewPassword.run()
  expect(flow.stage.value).toBe('password')
  cloud.replies[RESET] = { code: 200 }
  await flow.submitNewPassword.run()
  expect(flow.stage.value).toBe('done')
  expect(cloud.bodiesOf(RESET)).toEqual(
    Array(2).fill({
      phone_token: 'proof',
      new_password: ' secret ',
      confirm_password: ' secret ',
      tenant_id: 0,
      store_id: 0,
    }),
  )
})
