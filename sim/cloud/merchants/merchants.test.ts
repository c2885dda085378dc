/*
 * Runs the opening of stores and the conversion of their ids against a real simulated cloud, over
 * its HTTP addresses. Each test gets a fresh cloud, so what one opens or registers is not there
 * for the next. The tests also reach into the cloud's store directly, to plant an SMS code and to
 * shorten the time that an opening takes.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Cloud, startCloud } from '..'
import { dataOf, device, post } from '../test-terminal'

let cloud: Cloud
beforeEach(async () => {
  cloud = await startCloud({ store: { new_devices_join_store: null } })
})
afterEach(() => cloud.stop())

const ask = async (path: string, body: object) => (await post(cloud, path, body)).json()
const sms_code = '135790'
/**
 * Plants the code that the requests quote as sms_code, in place of asking the cloud to send one.
 */
const sendCode = (phone: string) =>
  cloud.store.sms_codes.push({ phone, code: sms_code, scene: 'register' })

const AGENT = '/activity/coupon/qvd-open-store'
const store = {
  store_name: '梧桐路店',
  product_id: 1,
  duration: 1,
  unit: 'year',
  type: 'self-print',
}

test('a newcomer opens a store through the agent, and its administrator logs in', async () => {
  const phone = '13811112222'
  sendCode(phone)
  const who = { phone, sms_code }
  const checked = await ask('/auth/tenant/check-user', who)
  expect(checked.data).toMatchObject({ user_type: 'new', user_id: null, erp_tenants: [] })
  const registration = { ...who, user_type: 'new', choice: '' }
  const { user_id } = (await ask('/auth/tenant/register-com-user', registration)).data
  // The same registration again must fail, since the phone is no newcomer's any more.
  expect(await ask('/auth/tenant/register-com-user', registration)).toMatchObject({
    success: false,
  })

  const { api_agent } = (await ask('/auth/tenant/get-api-agent', { user_id })).data
  const { search, searchParams } = new URL(api_agent)
  const order = { ...who, user_type: 'new', choice: 'new', company: '梧桐图文', stores: [store] }
  // The token is part of the agent's address, and an order without it is refused. The accepted one
  // below carries it twice, in the query and in the body.
  expect(await ask(AGENT, order)).toMatchObject({ success: false })
  const access_token = searchParams.get('access-token')
  const opened = (await ask(AGENT + search, { ...order, access_token })).data

  const status = async () => {
    const question = { tenant_id: opened.tenant_id, store_id: opened.store_id, access_token }
    return (await ask(`${AGENT}-status${search}`, question)).data.status
  }
  expect(await status()).toBe(0)
  // The rule is compared with the age of an opening at the moment of asking, so zero ends one that
  // has already begun, and the test need not wait.
  cloud.store.opening_rules.takes = 0
  expect(await status()).toBe(1)

  const ids = { tenant_id: opened.tenant_id, store_id: opened.store_id[0] }
  const { qvd_tenant_id, qvd_store_id } = (await ask('/auth/auto-auth/resolve-qvd-ids', ids)).data
  expect(qvd_store_id).not.toBe(ids.store_id)
  // Finishing an opening appends the administrator's account, so the newest one is last.
  const account = cloud.store.accounts.at(-1)
  const login = await ask('/auth/auto-auth/login', {
    username: account?.username,
    password: '352614',
    tenant_id: qvd_tenant_id,
    store_id: qvd_store_id,
    device_unique_id: device,
    confirm_register: true,
  })
  expect(login.data).toMatchObject({ registered_store_name: '梧桐路店' })
})

test('a known merchant opens only stores of his own companies, and each store once', async () => {
  const phone = '13800000000'
  sendCode(phone)
  const [company] = (await ask('/auth/tenant/get-erp-stores', { user_id: 501 })).data.erp_tenants
  const [{ tenant_store_id, store_name }] = company.stores
  const order = {
    phone,
    sms_code,
    user_type: 'old',
    choice: 'reuse_erp',
    erp_tenant_id: company.tenant_id,
    company: company.fullname,
    domain: company.domain,
    stores: [{ ...store, store_name, tenant_store_id }],
  }
  // Merchant 501 owns company 1002 only. The refused attempt must leave nothing behind, because
  // the same order has to succeed right after it.
  expect(await ask('/auth/tenant/open-store', { ...order, erp_tenant_id: 1001 })).toMatchObject({
    success: false,
  })
  cloud.store.opening_rules.takes = 0
  expect((await ask('/auth/tenant/open-store', order)).data.store_id).toEqual([tenant_store_id])
  const { stores } = (await ask('/auth/tenant/get-stores', { tenant_id: company.tenant_id })).data
  expect(stores).toContainEqual({ store_id: tenant_store_id, store_name })
  expect(await ask('/auth/tenant/open-store', order)).toMatchObject({ success: false })
})

test('every pair of ids is converted once, and stays as it is from then on', async () => {
  const convert = async (tenant_id: number, store_id: number) => {
    const reply = await post(cloud, '/auth/auto-auth/resolve-qvd-ids', { tenant_id, store_id })
    const { qvd_tenant_id, qvd_store_id } = await dataOf(reply)
    // The tuple type lets the result be spread into the two parameters of convert further down.
    return [qvd_tenant_id, qvd_store_id] as const
  }
  // Company 1002 has the number 1001 on the printing platform, and its store 2002 is 2001 there.
  expect(await convert(1002, 2002)).toEqual([1001, 2001])
  for (const { tenant_id, stores } of cloud.store.companies) {
    // A store that does not print yet has null here and no pair to convert to, so it is left out.
    for (const { store_id, platform_id } of stores.filter((one) => one.platform_id)) {
      const converted = await convert(tenant_id, store_id)
      expect(converted[1]).toBe(platform_id)
      // Feeds the result back in: 1001 with 2005 becomes 1002 with 2003, and that pair must come
      // back unchanged, although 1002 is also the number of another company.
      expect(await convert(...converted)).toEqual(converted)
    }
  }
})
