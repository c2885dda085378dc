/*
 * Tests the wizard's device step against a simulated main process and cloud. Each test starts at
 * step 3 with company 11 and store 21 chosen, while the cloud converts these to 12 and 22 for the
 * printing platform. The step first resolves the numbers, then binds the terminal directly or
 * signs in with a new store's account. What counts is which requests went out, what was kept in
 * the browser, and which toast the operator saw.
 */
import { beforeEach, expect, test } from 'vitest'
import { keepRecord, keptRecord } from '../browser-storage'
import { t } from '../i18n'
import { useOnboardingStore } from '../stores/onboarding'
import { hearToasts } from '../test-tools/hear-toasts'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { DEVICE } from '../test-tools/usual-answers'
import { useDeviceStep } from './useDeviceStep'

const CONVERT = '/auth/auto-auth/resolve-qvd-ids'
const BIND = '/print/terminal-bind/bind'
const LOGIN = '/auth/auto-auth/login'

/**
 * Destructured from an empty object only to give both names their types; beforeEach fills them
 * before a test runs.
 */
let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
let toasts: string[]
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  toasts = hearToasts()
  // The merchant's numbers; on the printing platform the store has that of his other one.
  const stores = [
    { store_id: 21, store_name: '大学路店' },
    { store_id: 22, store_name: '车站店' },
  ]
  const store = useOnboardingStore()
  // The step is entered before the choices are filled in, and the same choices are kept in the
  // browser as well, because going back has to restore both.
  await store.setStep(3)
  store.tenantConfirmData.selectedTenantId = '11'
  Object.assign(store.storeBindData, { stores, selectedStoreId: 21, selectedStoreName: '大学路店' })
  keepRecord('onboarding_tenant_info', { tenant_id: '11', tenant_name: '青石', phone: '138' })
  keepRecord('onboarding_store_info', { store_id: 21, store_name: '大学路店', username: '' })
  cloud.replies[CONVERT] = { data: { qvd_tenant_id: 12, qvd_store_id: '22' } }
  cloud.replies[BIND] = { data: { terminal_id: 31 } }
})

/**
 * Opens the step inside a component, so that leave() can end it as leaving the page would. With
 * fromLogin the account stays empty; without it the step has a new store's username and password.
 */
function open(fromLogin: boolean) {
  const account = fromLogin ? {} : { username: '000C000M', password: '352614' }
  const props = {
    storeName: '',
    companyName: '',
    username: '',
    password: '',
    ...account,
    fromLogin,
  }
  const bound: string[] = []
  const { result, leave } = inComponent(() => useDeviceStep(props, () => bound.push('bound')))
  return { ...result, bound, leave }
}

test('this PC joins the store by the numbers of the printing platform', async () => {
  const step = open(true)
  // Not awaited: confirm() meets a conversion that is still under way. The single CONVERT request
  // below shows that it does not ask a second time.
  void step.resolveIds()
  await step.confirm()
  expect(cloud.bodiesOf(CONVERT)).toEqual([{ tenant_id: 11, store_id: 21 }])
  expect(cloud.bodiesOf(BIND)).toEqual([
    expect.objectContaining({ device_unique_id: DEVICE, tenant_id: 12, store_id: 22 }),
  ])
  expect(keptRecord('terminalInfo')).toEqual({ terminal_id: 31, tenant_id: 12, store_id: 22 })
  // Only the number is converted. The name stays the one the merchant chose, although store 22 is
  // called otherwise in his own list.
  expect(keptRecord('onboarding_store_info')).toMatchObject({
    store_id: 22,
    store_name: '大学路店',
  })
  expect([step.bound, toasts]).toEqual([
    ['bound'],
    [`success: ${t('onboarding.deviceConfirmSuccess')}`],
  ])
})

// The conversion gives company 12 but no store, so the pair is dropped as a whole and 11 with 21
// is bound. Sending 12 with 21 would mix two numberings.
test('a company is never named by one count and its store by the other', async () => {
  cloud.replies[CONVERT] = { data: { qvd_tenant_id: 12, qvd_store_id: 0 } }
  const step = open(true)
  await step.confirm()
  expect(cloud.bodiesOf(BIND)).toMatchObject([{ tenant_id: 11, store_id: 21 }])
})

test('whoever goes back finds his own numbers, whenever the others arrive', async () => {
  const store = useOnboardingStore()
  // Covers the store's state and the browser's records together, since both have to change and to
  // return as one.
  const whatIsKept = () => [
    store.tenantConfirmData.selectedTenantId,
    store.storeBindData.selectedStoreId,
    store.storeBindData.stores.length,
    keptRecord('onboarding_tenant_info')?.tenant_id,
    keptRecord('onboarding_store_info')?.store_id,
  ]
  const before = whatIsKept()
  const step = open(true)
  await step.resolveIds()
  // After the conversion one store is left in the list, the converted one. Going back must bring
  // back both stores and the numbers 11 and 21.
  expect(whatIsKept()).toEqual([12, 22, 1, 12, 22])
  await store.prevStep()
  expect(whatIsKept()).toEqual(before)
  step.leave()

  await store.setStep(3)
  // Here the operator goes back and forward again before the conversion is answered. An answer to
  // the earlier visit must not overwrite what the later visit holds.
  const again = open(true).resolveIds()
  await store.prevStep()
  await store.setStep(3)
  await again
  expect(whatIsKept()).toEqual(before)
})

test.each([
  [
    'no numbers are known',
    () => void useOnboardingStore().$patch({ storeBindData: { selectedStoreId: 0 } }),
    'warning',
  ],
  [
    'this PC has no id',
    () => void main.instead('get-device-info', { error: 'the registry is closed' }),
    'error: the registry is closed',
  ],
  [
    'the cloud refuses',
    () => {
      cloud.replies[BIND] = { success: false, message: '无权' }
    },
    'error: 无权',
  ],
])('nothing is bound when %s', async (_, prepare, toast) => {
  // Without a conversion the merchant's own numbers would be used, so each case fails for the
  // reason it prepares and not for this one.
  cloud.replies[CONVERT] = 'unreachable'
  prepare()
  const step = open(true)
  await step.confirm()
  expect([step.bound, toasts]).toEqual([[], [expect.stringContaining(toast)]])
  expect(keptRecord('terminalInfo')).toBeUndefined()
})

const signedIn = { token: 'new', user: { tenant_id: 12, store_id: 22 } }

// A login that names its terminal needs no BIND request. One that leaves it unnamed asks once, and
// a refusal does no harm, as the sign-in already counts. A terminal that must be registered
// depends on that answer, and one bound to another store is turned away without asking.
test.each([
  ['signed in', { ...signedIn, terminal_id: 31 }, {}, { isBound: true, asks: 0 }],
  ['signed in, its terminal unnamed', signedIn, { success: false }, { isBound: true, asks: 1 }],
  ['asked to register', { need_register_device: true }, { data: {} }, { isBound: true, asks: 1 }],
  [
    'asked to register, and refused',
    { need_register_device: true },
    { success: false },
    { isBound: false, asks: 1 },
  ],
  ['at another store', { need_swap_bind: true }, {}, { isBound: false, asks: 0 }],
])('with the account of a new store: %s', async (_, login, binding, { isBound, asks }) => {
  useOnboardingStore().storeBindData.needRegisterDevice = true
  cloud.replies[LOGIN] = { data: login }
  cloud.replies[BIND] = binding
  const step = open(false)
  await step.confirm()
  // The login carries the converted numbers 12 and 22, not the 11 and 21 that were selected.
  const sent = { username: '000C000M', tenant_id: 12, store_id: 22, confirm_register: true }
  expect(cloud.bodiesOf(LOGIN)).toEqual([expect.objectContaining(sent)])
  expect([step.bound.length === 1, cloud.bodiesOf(BIND).length]).toEqual([isBound, asks])
  expect(toasts).toEqual([expect.stringMatching(isBound ? /^success/ : /^error: ./)])
  // The mark is cleared only by success, so a failed attempt can be repeated as a registration.
  expect(useOnboardingStore().storeBindData.needRegisterDevice).toBe(!isBound)
})
