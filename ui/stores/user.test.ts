import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { keepRecord, keepText, keptRecord, keptText } from '../browser-storage'
import { t } from '../i18n'
import { setUpPage } from '../test-tools/test-page'
import { DEVICE } from '../test-tools/usual-answers'
import { queueSwitchRetry } from './switch-retry'
import { useUserStore } from './user'

const LOGIN = '/auth/auto-auth/login'
const credentials = { username: 'lin', password: 'x', rememberMe: true }
const profile = { id: 5, username: 'lin', tenant_id: 7, store_id: 72 }

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
const told = vi.fn()
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  cloud.replies['/user/user/get-user-info'] = { data: profile }
  keepText('access_token', 'old')
  keepRecord('terminalInfo', { terminal_id: 1, tenant_id: 1, store_id: 1, device_unique_id: 'd' })
  told.mockReset()
  window.addEventListener('device-binding-updated', told)
})

test('a login notes who and which terminal this is, and tells the page', async () => {
  cloud.replies[LOGIN] = { data: { token: 'new', terminal_id: 3, user: profile, is_init: 1 } }
  const user = useUserStore()
  expect(await user.login(credentials)).toEqual({
    success: true,
    is_new_device: false,
    registered_store_name: '',
    is_init: 1,
    user_id: 5,
  })
  expect(user).toMatchObject({ isLoggedIn: true, userInfo: profile, isLoading: false })
  expect([keptText('access_token'), keptText('remembered_username')]).toEqual(['new', 'lin'])
  const terminal = { terminal_id: '3', tenant_id: '7', store_id: '72', device_unique_id: DEVICE }
  expect(keptRecord('terminalInfo')).toEqual(terminal)
  expect(main.sentTo('save-uninstall-config')).toEqual([
    [expect.objectContaining({ tenant_id: 7, store_id: 72, device_unique_id: DEVICE })],
  ])
  expect(told).toHaveBeenCalledOnce()
})

test.each(['login', 'registerDevice'] as const)(
  'what has waited for a login is sent again with the new one: %s',
  async (way) => {
    const SAVE = '/print/file-config/save-switch-config'
    const data = { token: 'new', user: profile, switch_config: { is_dark: 1 } }
    cloud.replies[LOGIN] = { data }
    queueSwitchRetry({ key: 'is_voice', value: false, deviceUniqueId: DEVICE })
    await useUserStore()[way](credentials)
    await expect.poll(() => cloud.bodiesOf(SAVE)).toHaveLength(1)
    expect(cloud.asked.find(({ path }) => path === SAVE)?.token).toBe('Bearer new')
  },
)

const asked = { store_id: 72, company_name: 'company' }
test.each([
  [
    { need_swap_bind: true, registered_store_id: 71, ...asked },
    {
      need_swap_bind: true,
      registered_store_id: 71,
      registered_store_name: '',
      registered_company_name: '',
      store_name: '',
      username: 'lin',
      ...asked,
    },
  ],
  [
    { need_register_device: true, ...asked },
    {
      need_register_device: true,
      store_name: '当前账号所属门店',
      username: 'lin',
      ...asked,
    },
  ],
  [{}, { success: false }],
])('an answer without a token leaves nobody logged in: %o', async (data, outcome) => {
  cloud.replies[LOGIN] = { data }
  const user = useUserStore()
  expect(await user.login(credentials)).toEqual(outcome)
  expect(user).toMatchObject({ isLoggedIn: false, isLoading: false })
  expect([keptText('access_token'), keptRecord('terminalInfo')]).toEqual(['', undefined])
  expect(told).not.toHaveBeenCalled()
})

test('a refused login ends the present one, and tells of the store that the account belongs to', async () => {
  cloud.replies[LOGIN] = {
    success: false,
    data: { error_code: 'tenant_mismatch', registered_store_name: 'store 71' },
  }
  const user = useUserStore()
  await expect(user.login(credentials)).rejects.toMatchObject({
    message: t('login.accountStoreMismatch'),
    error_code: 'tenant_mismatch',
    registered_store_name: 'store 71',
  })
  expect(user).toMatchObject({ isLoggedIn: false, isLoading: false })
  expect(keptText('access_token')).toBe('')
})

test('a move whose answer is lost makes the page look up its store; a mere login does not', async () => {
  cloud.replies[LOGIN] = 'unreachable'
  const user = useUserStore()
  await expect(user.login(credentials)).rejects.toThrow(t('common.networkError'))
  expect(told).not.toHaveBeenCalled()
  const move = { ...credentials, force_bind: true }
  await expect(user.login(move)).rejects.toThrow(t('common.networkError'))
  expect(told).toHaveBeenCalledOnce()
})

test('somebody logs in and works on although the browser can store nothing', async () => {
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  onTestFinished(() => full.mockRestore())
  cloud.replies[LOGIN] = { data: { token: 'new', user: profile } }
  const user = useUserStore()
  expect(await user.login(credentials)).toMatchObject({ success: true })
  expect(cloud.asked.at(-1)?.token).toBe('Bearer new')
  await user.logout()
  expect(keptText('access_token')).toBe('')
})

test('a registration counts without a token, but not when the cloud only asks again', async () => {
  const user = useUserStore()
  await expect(user.registerDevice(credentials)).resolves.toEqual({
    success: true,
    is_new_device: true,
  })
  expect(told).toHaveBeenCalledOnce()
  cloud.replies[LOGIN] = { data: { need_register_device: true } }
  await expect(user.registerDevice(credentials)).rejects.toThrow(t('login.registerFailed'))
})

test('a logout needs no cloud, and leaves alone who has logged in meanwhile', async () => {
  const LOGOUT = '/auth/auto-auth/logout'
  cloud.replies[LOGOUT] = 'unreachable'
  const user = useUserStore()
  await user.logout()
  expect(user).toMatchObject({ isLoggedIn: false, userInfo: null })
  expect(told).toHaveBeenCalledOnce()

  let answer = () => {}
  cloud.replies[LOGOUT] = () =>
    new Promise((resolve) => {
      answer = () => resolve({ success: true })
    })
  user.setToken('first')
  const leaving = user.logout()
  await vi.waitFor(() => expect(cloud.bodiesOf(LOGOUT)).toHaveLength(2))
  user.setToken('second')
  answer()
  await leaving
  expect(keptText('access_token')).toBe('second')
})
