/*
 * Tests the opening of a store from the merchant's phone to the moment the store is ready. The
 * first tests cover store names, administrator names and addresses as plain functions. The next
 * ones identify a merchant, submit a form and compare the requests to the cloud and to the agent
 * with what the page keeps of the answers. The last ones follow a store's status with fake timers,
 * where the number of questions matters as much as the outcome.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { adminAddress, buildAdminUsername } from './admin-account'
import type { StoreForm } from './open-store'
import { checkStoreName } from './store-name'
import { useMerchant } from './useMerchant'
import { useOpenStoreSubmit } from './useOpenStoreSubmit'
import { useStoreOpenStatus } from './useStoreOpenStatus'

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
})
// follow switches to fake timers; the tests after it need real ones again.
afterEach(() => void vi.useRealTimers())

const ok = (data: unknown) => ({ success: true, data })

// Length is judged before the list of generic names, so a listed name of three signs is tooShort.
// Inner spaces count for the length but not for the comparison: two signs with two spaces between
// them pass as four and are then found generic.
test.each([
  [undefined, 'empty'],
  [' \t', 'empty'],
  ['abc', 'tooShort'],
  ['旗舰店', 'tooShort'],
  ['我的门店', 'generic'],
  ['总  店', 'generic'],
  ['MAIN   store', 'generic'],
  [' test store ', 'generic'],
  ['Store', 'generic'],
  ['梧桐路店', null],
])('the store name %j is %s', (name, verdict) => {
  expect(checkStoreName(name)).toBe(verdict)
})

// Each id is written in base 36 and cut or padded to four signs: 100 is 2 × 36 + 28, hence 2S and
// 002S. 1679616 is 36 to the fourth, written 10000, of which the last four signs are 0000. If
// either id is missing or not above zero, the name is admin.
test.each([
  [1, 1, '00010001'],
  [100, 2, '002S0002'],
  [12345, 678, '09IX00IU'],
  [1679616, 35, '0000000Z'],
  ['12345', '678', '09IX00IU'],
  [0, 5, 'admin'],
  [-1, 5, 'admin'],
  [5, undefined, 'admin'],
])('the administrator of company %s and store %s is %s', (tenant, store, name) => {
  expect(buildAdminUsername(tenant, store)).toBe(name)
})

// An address from the cloud wins over the domain; without either the result is empty.
test('the new store is administered where the cloud says, else behind its domain', () => {
  const addresses = [adminAddress('https://a.example', 'b'), adminAddress('', 'b')]
  expect(addresses).toEqual(['https://a.example', 'https://store.olvane.example/b'])
  expect(adminAddress('', '')).toBe('')
})

/**
 * The agent's store_params below replace the default ones as a whole and name no path, so this is
 * where the request is expected.
 */
const AGENT = '/activity/coupon/qvd-open-store'
const phoneForm = { phone: '13811112222', verifyCode: '135790' }
const who = { phone: phoneForm.phone, sms_code: phoneForm.verifyCode }

/**
 * Prepares the replies about the phone and the agent and joins merchant and submission as a page
 * would. A test has to call identify before handleSubmit, because the opener comes from the phone
 * check.
 */
function opening(user_type: string, form: StoreForm) {
  Object.assign(cloud.replies, {
    '/auth/tenant/check-user': ok({ user_type, user_id: 5 }),
    '/auth/tenant/get-api-agent': ok({
      api_agent: 'https://open.example/?access-token=secret',
      store_params: { unit: 'year', duration: 3, product_id: 108 },
    }),
  })
  return inComponent(() => {
    const { identify, opener, agent } = useMerchant(phoneForm)
    const onStoreCreated = vi.fn()
    // This form is always valid, so a failure in these tests comes from the cloud's replies.
    const bridge = { validate: async () => true, getFormData: () => form, resetForm: () => {} }
    const submission = useOpenStoreSubmit({ form: () => bridge, opener, agent, onStoreCreated })
    return { identify, onStoreCreated, ...submission }
  }).result
}

const subscription = { product_id: 108, duration: 3, unit: 'year', type: 'self-print' }

test('a new merchant’s store is asked for at the agent, and its token speaks from then on', async () => {
  const page = opening('new', { companyName: '梧桐图文', storeName: '梧桐路店' })
  cloud.replies[`/${AGENT}`] = ok({
    id: '12345',
    store_id: ['678'],
    domain: 'wutong',
    access_token: 'token of the store',
    adminPwd: '903175',
  })
  await page.identify()
  await page.handleSubmit()
  // A new merchant's request has no erp_tenant_id; the check is sent 0 in its place.
  expect(cloud.bodiesOf('/auth/tenant/check-open-store')).toEqual([
    { phone: who.phone, erp_tenant_id: 0 },
  ])
  // The agent's address carries a parameter behind the question mark; its value arrives in the
  // body as access_token.
  expect(cloud.bodiesOf(`/${AGENT}`)).toEqual([
    {
      ...who,
      user_type: 'new',
      choice: 'new',
      company: '梧桐图文',
      stores: [{ store_name: '梧桐路店', ...subscription }],
      access_token: 'secret',
    },
  ])
  // The reply has id instead of tenant_id and adminPwd instead of admin_password, and its ids are
  // texts. openedStore accepts both spellings and makes numbers of the ids, from which the
  // administrator's name is built.
  expect(page.onStoreCreated.mock.calls[0]?.[0]).toMatchObject({
    tenantId: 12345,
    storeIds: [678],
    adminUsername: '09IX00IU',
    adminPassword: '903175',
  })
  expect(localStorage.getItem('access_token')).toBe('token of the store')
  // The password may reach the caller but not the browser's storage.
  expect(JSON.stringify(localStorage)).not.toContain('903175')
})

test('a known merchant’s store names its company; a refusal stands below the form', async () => {
  const page = opening('old', {
    companyName: '青石',
    storeName: '大学路店',
    erpTenantId: 7,
    subdomain: 'qingshi',
    selectedStores: [71],
  })
  await page.identify()
  cloud.replies['/auth/tenant/check-open-store'] = { success: false, message: '余额不足' }
  await page.handleSubmit()
  expect([page.submitError.value, page.hasFormError.value]).toEqual(['余额不足', true])
  // An answer that says neither yes nor no opened nothing.
  cloud.replies['/auth/tenant/check-open-store'] = {}
  await page.handleSubmit()
  expect(page.submitError.value).toBe('开店失败，请重试')
  // Neither of the two failed checks may lead to a request to the agent.
  expect(cloud.bodiesOf(`/${AGENT}`)).toEqual([])

  // The check needs no data, only success.
  cloud.replies['/auth/tenant/check-open-store'] = ok(null)
  cloud.replies[`/${AGENT}`] = ok({ tenant_id: 7, store_id: 71 })
  await page.handleSubmit()
  expect(cloud.bodiesOf(`/${AGENT}`)).toMatchObject([
    {
      choice: 'reuse_erp',
      erp_tenant_id: 7,
      domain: 'qingshi',
      stores: [{ ...subscription, tenant_store_id: 71 }],
    },
  ])
  // The reply's store_id is no list, so no store ids are taken from it, and as it names no domain
  // the one that was sent is kept.
  expect(page.onStoreCreated.mock.calls[0]?.[0]).toMatchObject({ storeIds: [], domain: 'qingshi' })
  expect([page.submitError.value, page.submitting.value]).toEqual(['', false])
})

test('nobody opens a store for his employer, or for the company of the phone before', async () => {
  const STORES = '/auth/tenant/get-erp-stores'
  const own = { tenant_id: 7, fullname: '青石' }
  cloud.replies['/auth/tenant/check-user'] = ok({ user_type: 'old', user_id: 5 })
  // The company in which the merchant has the role emp is left out; the one without a role stays.
  cloud.replies[STORES] = ok({ erp_tenants: [{ tenant_id: 8, role: 'emp' }, own] })
  const { identify, fetchErpStoresForOpen, merchant } = inComponent(() =>
    useMerchant({ ...phoneForm }),
  ).result
  await identify()
  await fetchErpStoresForOpen()
  expect(merchant.erpTenantsForOpen).toEqual([own])

  // Without a user_id the stores cannot be asked for: the list is emptied and the number of
  // questions stays at one.
  cloud.replies['/auth/tenant/check-user'] = ok({ user_type: 'old' })
  await identify()
  await fetchErpStoresForOpen()
  expect([merchant.erpTenantsForOpen, cloud.bodiesOf(STORES).length]).toEqual([[], 1])
})

const STATUS = '/auth/tenant/open-store-status'

function follow(opening: Parameters<typeof useStoreOpenStatus>[0]) {
  // Set before the composable starts, so that its timers are the fake ones.
  vi.useFakeTimers()
  const onReady = vi.fn()
  const { result, leave } = inComponent(() => useStoreOpenStatus(reactive(opening), onReady))
  return { ...result, leave, onReady }
}

test('a store is asked about until it is there', async () => {
  cloud.replies[STATUS] = ok({ status: 0 })
  const page = follow({ tenantId: 7, storeIds: [71], accessToken: 'token' })
  // Questions go out at 0, 2 and 4 seconds, all answered with status 0.
  await vi.advanceTimersByTimeAsync(4000)
  expect(page.statusDesc.value).toBe('正在处理...')
  cloud.replies[STATUS] = ok({ status: '1' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect([page.storeReady.value, page.onReady.mock.calls.length]).toEqual([true, 1])
  const question = { tenant_id: 7, store_id: [71], access_token: 'token' }
  // The fourth question, at 6 seconds, gets the status as text, which counts like the number. The
  // rest of the minute brings no further question.
  expect(cloud.bodiesOf(STATUS)).toEqual(Array(4).fill(question))
})

test('after 150 questions in vain it says so, and an answer that still comes counts', async () => {
  let answerLate = () => {}
  const late = new Promise<void>((resolve) => {
    answerLate = resolve
  })
  let asked = 0
  // The first question hangs until answerLate is called, and every later one fails.
  cloud.replies[STATUS] = (async () => {
    asked += 1
    if (asked > 1) return 'unreachable'
    await late
    return ok({ status: 1 })
  }) as never
  const page = follow({ tenantId: 7 })
  // 149 intervals after the first question make 150 questions, and the title is not yet that of a
  // timeout.
  await vi.advanceTimersByTimeAsync(149 * 2000)
  expect(page.statusTitle.value).not.toBe('开店超时')
  await vi.advanceTimersByTimeAsync(60_000)
  // One more question is asked and then none, however long the wait: 151 in all, the first still
  // unanswered.
  expect([page.statusTitle.value, asked]).toEqual(['开店超时', 151])
  // Giving up ends the asking but does not discard a question that is still open.
  answerLate()
  await vi.advanceTimersByTimeAsync(0)
  expect(page.storeReady.value).toBe(true)
})

test('nothing is asked without a company, after a strange status, or once the screen is gone', async () => {
  // A tenant id of 0 stands for no company, so not even the first question is sent.
  const strange = follow({ tenantId: 0 })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(cloud.asked).toEqual([])
  strange.leave()

  cloud.replies[STATUS] = ok({ status: 2 })
  follow({ tenantId: 7 })
  await vi.advanceTimersByTimeAsync(10_000)
  // The list of requests grows over the whole test: none from the first page, one from the second,
  // which stops at a status it does not know.
  expect(cloud.asked).toHaveLength(1)

  cloud.replies[STATUS] = ok({ status: 0 })
  const { leave } = follow({ tenantId: 7 })
  await nextTick()
  // Left after its first question, which makes two in all; the timer must not outlive the
  // component.
  leave()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(cloud.asked).toHaveLength(2)
})
