/*
 * Tests how the administrator of a freshly opened store is logged in on this PC, with the cloud's
 * replies and the router under the test's control. Each test sets the reply to the login, runs one
 * of the page's actions and then compares the bodies sent, the state of the dialogs and the routes
 * taken. Before each test the question about the PC's present store is set to fail, so that login
 * goes straight to its attempt.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useAdminLogin } from './useAdminLogin'

/**
 * Hoisted because vi.mock is moved above the imports, and its factory needs this record.
 */
const seen = vi.hoisted(() => ({ went: [] as unknown[] }))
vi.mock('vue-router', async (original) => ({
  ...(await original<object>()),
  useRouter: () => ({ push: async (to: unknown) => void seen.went.push(to) }),
}))

const CONFIG = '/print/file-config/get-config'
const LOGIN = '/auth/auto-auth/login'
/**
 * Company 1 and store 1, each padded to four signs: 0001 and 0001.
 */
const ACCOUNT = '00010001'
const byHand = { path: '/login', query: { username: ACCOUNT } }

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
  // The record is shared by the whole file, so routes of the test before would otherwise be
  // counted.
  seen.went.length = 0
  cloud.replies[CONFIG] = { success: false, message: '终端记录不存在' }
})

const ok = (data: object) => ({ success: true, data })
const loggedIn = ok({ token: 'token' })

const open = () =>
  inComponent(() => useAdminLogin({ tenantId: 1, storeIds: [1], adminPassword: '' }, () => {}))
    .result

test('a new store’s administrator logs in with the password that the cloud gives', async () => {
  cloud.replies[LOGIN] = loggedIn
  await open().login.run()
  // The empty adminPassword makes adminOf fall back to the initial one.
  expect(cloud.bodiesOf(LOGIN)).toMatchObject([
    { username: ACCOUNT, password: '352614', force_bind: 0 },
  ])
  expect(seen.went).toEqual(['/print'])
})

test('a PC that serves another store is asked about first, and moved only then', async () => {
  const page = open()
  cloud.replies[CONFIG] = ok({ terminal_id: 3, store_id: 4, store_name: '旧店' })
  await page.login.run()
  expect(page.rebinding).toEqual({ visible: true, storeName: '旧店', companyName: '' })
  // The present store was found first, so no login has been sent yet.
  expect(cloud.bodiesOf(LOGIN)).toEqual([])

  // The first rebind is answered with another question, which names a newer store; the dialog
  // stays open and the second rebind succeeds.
  const moved = { need_swap_bind: true, registered_store_name: '更新的店' }
  cloud.replies[LOGIN] = ok(moved)
  await page.rebind.run()
  expect(page.rebinding).toMatchObject({ visible: true, storeName: '更新的店' })
  cloud.replies[LOGIN] = loggedIn
  await page.rebind.run()
  expect(cloud.bodiesOf(LOGIN)).toMatchObject([{ force_bind: 1 }, { force_bind: 1 }])
  expect([page.rebinding.visible, seen.went]).toEqual([false, ['/print']])
})

test('a new PC joins the store when the merchant agrees', async () => {
  const page = open()
  cloud.replies[LOGIN] = ok({ need_register_device: true, store_name: '新店' })
  await page.login.run()
  expect(page.registration).toMatchObject({ visible: true, storeName: '新店' })
  cloud.replies[LOGIN] = loggedIn
  await page.register.run()
  expect(cloud.bodiesOf(LOGIN).at(-1)).toMatchObject({ confirm_register: true })
  expect([page.registration.visible, seen.went]).toEqual([false, ['/print']])
})

test.each(['login', 'rebind', 'register', 'cancel'] as const)(
  'when %s comes to nothing the merchant logs in by hand',
  async (act) => {
    cloud.replies[LOGIN] = { success: false, message: '密码错误' }
    // Only cancel reads the argument, as the text of its message.
    await open()[act].run('news')
    expect(seen.went).toEqual([byHand])
  },
)

test('the initial password and the texts that name it are those beside the installation', async () => {
  // The modules are imported again after this, so that they start without what earlier tests left
  // in them and meet the texts set below.
  vi.resetModules()
  const { main } = await setUpPage()
  main.instead('get-deployment-texts', { value: { initialPassword: '000111' } })
  const { ensureLocale, t } = await import('../i18n')
  const { adminOf } = await import('./admin-account')
  await ensureLocale('zh-CN')
  expect(adminOf({}).password).toBe('000111')
  expect(t('register.phoneLoginSuffix')).toContain('000111')
})
