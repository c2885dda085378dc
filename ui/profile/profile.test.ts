import { beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, KeepAlive, nextTick, ref } from 'vue'
import { useUserStore } from '../stores/user'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { readProfile } from './profile-fields'
import { useProfile } from './useProfile'

const told = vi.hoisted(() => ({ routes: [] as unknown[], isSure: true }))
vi.mock('vue-router', () => {
  const go = async (to: unknown) => void told.routes.push(to)
  return { useRouter: () => ({ push: go, replace: go }) }
})
vi.mock('../feedback', async (original) => ({
  ...(await original<typeof import('../feedback')>()),
  confirmed: async () => told.isSure,
}))

const INFO = '/user/user/get-user-info'
let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  vi.useRealTimers()
  ;({ main, cloud } = await setUpPage())
  Object.assign(told, { routes: [], isSure: true })
})

test.each([
  [{ gender: 2 }, { gender: '女' }],
  [{ gender: 0, sex: '1' }, { gender: '男' }],
  [{ role: [], roles: ['a'] }, { role: '' }],
  [{ roles: ['a', 'b'] }, { role: 'a, b' }],
  [
    { role_name: 'c', login_name: 'demo' },
    { role: 'c', loginName: 'demo', initial: 'D' },
  ],
  [{ avatar: '  ', avatar_url: 'https://a' }, { picture: '' }],
  [{}, { phone: '', initial: 'U' }],
  [{ store: { id: 1 }, store_name: 'North' }, { store: 'North' }],
  [{ name: '𠮷田' }, { initial: '𠮷' }],
])('the profile %j reads %j', (profile, shown) => {
  expect(readProfile(profile)).toMatchObject(shown)
})

test('an expired login is told, then leads to the login page', async () => {
  vi.useFakeTimers()
  cloud.replies[INFO] = { success: false, message: '未登录' }
  const { result: page, leave } = inComponent(useProfile)
  await vi.advanceTimersByTimeAsync(1999)
  expect([page.errorMessage.value, told.routes]).toEqual(['登录已过期，请重新登录', []])
  await vi.advanceTimersByTimeAsync(1)
  expect(told.routes).toEqual(['/login'])
  leave()
})

test('a profile that did not come is asked for at the next showing, and the old error is gone', async () => {
  cloud.replies[INFO] = 'unreachable'
  const isShown = ref(true)
  let profile: ReturnType<typeof useProfile> | undefined
  const Page = {
    setup() {
      profile = useProfile()
      return () => null
    },
  }
  const app = createApp(() => h(KeepAlive, () => (isShown.value ? h(Page) : null)))
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(profile?.errorMessage.value).not.toBe(''))
  cloud.replies[INFO] = { code: 200, data: { username: 'demo' } }
  for (const shown of [false, true]) {
    isShown.value = shown
    await nextTick()
  }
  await vi.waitFor(() => expect(useUserStore().userInfo).toMatchObject({ username: 'demo' }))
  expect(profile?.errorMessage.value).toBe('')
  app.unmount()
})

test('a logout asks first, is noted, and opens a login page of its own', async () => {
  const user = useUserStore()
  user.setToken('mine')
  const { result: page } = inComponent(useProfile)
  told.isSure = false
  await page.logout.run()
  expect([user.isLoggedIn, main.sentTo('write-local-log')]).toEqual([true, []])
  told.isSure = true
  cloud.replies['/auth/auto-auth/logout'] = 'unreachable'
  await page.logout.run()
  expect(user.isLoggedIn).toBe(false)
  expect(main.sentTo('write-local-log')).toMatchObject([[{ action: 'LOGOUT' }]])
  expect(told.routes).toEqual([{ path: '/login', query: { t: expect.any(Number) } }])
})
