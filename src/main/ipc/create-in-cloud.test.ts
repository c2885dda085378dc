import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../../sim/cloud'
import { hostRulesFor } from '../../../sim/deployment'
import { findShopHosts } from '../../../sim/desktop/program-requests'
import { createInCloud } from './create-in-cloud'

const { fetch } = globalThis
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud()
  vi.stubEnv('SIM_HOSTS', hostRulesFor(cloud.url))
  findShopHosts()
})
afterAll(async () => {
  globalThis.fetch = fetch
  vi.unstubAllEnvs()
  await cloud.stop()
})

const API = 'https://api.olvane.example'
const callsOf = (path: string) => cloud.requests.filter((request) => request.path === path)

test('a store whose opening is never answered was asked for once', async () => {
  const path = '/auth/tenant/open-store'
  const creation = { address: API + path, body: '{"phone":"1"}', token: 'mine' }
  cloud.answer(path, { transfer: 'lost', times: 1 })
  expect(await createInCloud(creation)).toMatchObject({ success: false })
  expect(callsOf(path)).toMatchObject([
    { method: 'POST', body: { phone: '1' }, headers: { authorization: 'Bearer mine' } },
  ])

  cloud.answer(path, { status: 422, body: { message: '手机号已开店' }, times: 1 })
  const refused = { success: true, status: 422, text: '{"message":"手机号已开店"}' }
  expect(await createInCloud(creation)).toEqual(refused)
})

test.each([
  ['another address of the business API', `${API}/print/printer/delete`],
  ['one that is written in a roundabout way', `${API}/x/../print/printer/delete?/print/x`],
  ['a host of which the page may know nothing', 'https://olvane.example.evil.test/a'],
  ['another port of a host', 'https://api.olvane.example:8443/auth/tenant/open-store'],
  ['a host behind a name', 'https://api.olvane.example@127.0.0.1/auth/tenant/open-store'],
  ['a file', 'file:///C:/Windows/win.ini'],
  ['no address', '/auth/tenant/open-store'],
])('%s is not asked', async (_what, address) => {
  const asked = vi.spyOn(globalThis, 'fetch')
  expect(await createInCloud({ address, body: '{}' })).toMatchObject({ success: false })
  expect(asked).not.toHaveBeenCalled()
  asked.mockRestore()
})

test('an agent that the cloud names opens stores at a path of its own', async () => {
  const path = '/any/shop/opening'
  cloud.answer(path, { body: {}, times: 1 })
  const address = `https://open-store.olvane.example${path}?access-token=a`
  expect(await createInCloud({ address, body: '{}' })).toMatchObject({ success: true, text: '{}' })
})
