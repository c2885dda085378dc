import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { keepText, keptText } from '../browser-storage'
import { t } from '../i18n'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useLoginPage } from './useLoginPage'

const seen = vi.hoisted(() => ({ toasts: [] as string[], went: [] as string[], query: {} }))
vi.mock('vue-router', () => ({
  useRoute: () => ({ query: seen.query }),
  useRouter: () => ({ push: async (to: string) => void seen.went.push(to) }),
}))
vi.mock('../feedback', async (original) => {
  const say = (kind: string) => (text: string) => void seen.toasts.push(`${kind}: ${text}`)
  const toast = { success: say('success'), warning: say('warning'), error: say('error') }
  return {
    ...(await original<typeof import('../feedback')>()),
    toast: { ...toast, closeAll: () => {} },
  }
})

const CHECK = '/auth/auto-auth/check-account'
const STORES = '/auth/auto-auth/get-phone-stores'
const LOGIN = '/auth/auto-auth/login'
const BY_SMS = '/auth/auto-auth/login-by-sms'
const RENAME = '/auth/auto-auth/change-username'
const PHONE = '13900000000'

const company = (tenant_id: number, ...ids: number[]) => ({
  tenant_id,
  company_name: `company ${tenant_id}`,
  stores: ids.map((store_id) => ({ store_id, store_name: `store ${store_id}` })),
})
const refusal = (error_code: string, message?: string) => ({
  success: false,
  ...(message && { message }),
  data: { error_code },
})
const token = { token: 'new', user: { id: 5, username: 'lin_7', tenant_id: 7, store_id: 72 } }

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
let page: ReturnType<typeof inComponent<ReturnType<typeof useLoginPage>>>

/** Opens the page of a terminal that belongs to store 72 of company 7. */
async function open(query = {}) {
  seen.query = query
  const form = ref({ validate: async () => true, focusUsername() {}, focusPhone() {} } as never)
  page = inComponent(() => useLoginPage({ accountForm: form, smsForm: form }))
  await vi.advanceTimersByTimeAsync(0)
  return page.result
}
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

beforeEach(async () => {
  ;({ cloud } = await setUpPage())
  vi.useFakeTimers()
  seen.toasts.length = seen.went.length = 0
  const bound = { company_name: 'company 7', store_name: 'store 72', tenant_id: 7, store_id: 72 }
  cloud.replies['/print/file-config/get-config'] = { data: bound }
  cloud.replies[STORES] = { data: { companies: [company(3, 31), company(7, 71, 72)] } }
  cloud.replies['/user/user/get-user-info'] = { data: token.user }
})
afterEach(() => {
  page.leave()
  vi.useRealTimers()
})

test.each([
  ['lin', { username: 'lin', type: 'account', tenant_id: 7 }, { username: 'lin', tenant_id: 7 }],
  [PHONE, { username: PHONE, type: 'sms', tenant_id: 7 }, { phone: PHONE, tenant_id: 7 }],
  ['li', undefined, undefined],
])('who leaves the field with "%s" is looked up', async (who, asked, lookedUp) => {
  const { account, lockedCompany } = await open()
  account.form.username = who
  account.handleAccountBlur()
  await pass(499)
  expect(cloud.bodiesOf(CHECK)).toEqual([])
  await pass(1)
  expect(cloud.bodiesOf(CHECK)).toEqual(asked ? [expect.objectContaining(asked)] : [])
  expect(cloud.bodiesOf(STORES)).toEqual(lookedUp ? [expect.objectContaining(lookedUp)] : [])
  expect(account.lookup.found.selectedStoreId).toBe(asked && 72)
  expect(lockedCompany.value).toBe('company 7')
})

test('an account without a store of the own company, or unknown to it, is told why', async () => {
  const { account, sms, lockedCompany } = await open({ username: 'lin' })
  cloud.replies[STORES] = { data: { companies: [company(3, 31)] } }
  await pass(500)
  expect(account.lookup.found).toMatchObject({
    stores: [],
    checkError: t('login.accountNoStoreAccess'),
  })
  expect(lockedCompany.value).toBe('company 7')

  sms.form.phone = PHONE
  sms.handlePhoneBlur()
  await pass(500)
  expect(sms.lookup.found).toMatchObject({ stores: [], checkError: '' })

  cloud.replies[CHECK] = refusal('account_not_found_in_store', 'not here')
  account.handleAccountBlur()
  await pass(500)
  expect(account.lookup.found.checkError).toBe('not here')
  cloud.replies[CHECK] = 'unreachable'
  account.handleAccountBlur()
  await pass(500)
  expect(account.lookup.found.checkError).toBe('')
})

test('an answer that comes after the field was edited brings in no stores', async () => {
  const { account } = await open()
  let answer = (_companies: object[]) => {}
  cloud.replies[STORES] = () =>
    new Promise((resolve) => {
      answer = (companies) => resolve({ data: { companies } })
    })
  account.form.username = 'wang'
  account.handleAccountBlur()
  await pass(500)
  const answerWang = answer
  account.lookup.clear()
  account.form.username = 'lin'
  answerWang([company(7, 71)])
  await pass(0)
  expect(account.lookup.found.stores).toEqual([])

  account.handleAccountBlur()
  await pass(500)
  answer([company(7, 72)])
  await pass(0)
  answerWang([company(7, 71)])
  await pass(0)
  expect(account.lookup.found.selectedStoreId).toBe(72)
})

test('a login by SMS waits for the stores, also while the phone is still to be checked', async () => {
  const { sms } = await open()
  cloud.replies[BY_SMS] = { data: token }
  Object.assign(sms.form, { phone: PHONE, smsCode: '123456' })
  sms.handlePhoneBlur()
  cloud.replies[STORES] = async () => {
    await new Promise((resolve) => setTimeout(resolve, 1000))
    return { data: { companies: [company(7, 71, 72)] } }
  }
  void sms.handleSmsLogin.run()
  await pass(1000)
  expect(cloud.bodiesOf(BY_SMS)).toEqual([
    expect.objectContaining({ phone: PHONE, sms_code: '123456', store_id: 72, force_bind: 0 }),
  ])
  await pass(300)
  expect(seen).toMatchObject({ toasts: [`success: ${t('login.loginSuccessMessage')}`] })
  expect(seen.went).toEqual(['/print'])
})

test("the terminal's own store is offered once it is known, but a choice stays", async () => {
  const own = cloud.replies['/print/file-config/get-config'] as object
  cloud.replies['/print/file-config/get-config'] = async () => {
    await new Promise((resolve) => setTimeout(resolve, 1000))
    return own
  }
  const { sms, lockedCompany, showTab } = await open()
  showTab('sms')
  sms.form.phone = PHONE
  sms.handlePhoneBlur()
  await pass(500)
  expect([sms.lookup.found.selectedStoreId, lockedCompany.value]).toEqual([31, 'company 3'])
  await pass(500)
  // A login sends the terminal's company, and no store of another one with it.
  expect([sms.lookup.found.selectedStoreId, lockedCompany.value]).toEqual([72, 'company 7'])
  const sendCode = async () => {
    await sms.code.handleCaptchaSuccess('id', [1, 2, 3])
    await pass(0)
  }
  await sendCode()
  expect(sms.lookup.found.selectedStoreId).toBe(72)
  sms.lookup.choose(71)
  await sendCode()
  expect(cloud.bodiesOf(STORES)).toHaveLength(3)
  expect(sms.lookup.found.selectedStoreId).toBe(71)
})

test('nobody is logged in to the stores of a phone that was typed meanwhile', async () => {
  const { sms } = await open()
  Object.assign(sms.form, { phone: PHONE, smsCode: '123456' })
  cloud.replies[STORES] = async () => {
    sms.form.phone = '13911111111'
    return { data: { companies: [company(7, 71)] } }
  }
  await sms.handleSmsLogin.run()
  expect(cloud.bodiesOf(STORES)).toHaveLength(1)
  expect(cloud.bodiesOf(BY_SMS)).toEqual([])
})

test.each([
  [refusal('wrong_password', 'x'), 'login.wrongPassword'],
  [refusal('wrong_password_multi_store', 'the store'), 'the store'],
  [{ status: 400, body: refusal('account_not_found') }, 'HTTP 400'],
  [refusal('tenant_mismatch'), 'login.accountStoreMismatch'],
  ['unreachable', 'common.networkError'],
] as const)('a refused login says why: %o', async (reply, text) => {
  const { account } = await open()
  cloud.replies[LOGIN] = reply
  Object.assign(account.form, { username: 'lin', password: 'x' })
  await account.handleLogin.run()
  expect(seen.toasts).toEqual([
    `error: ${/^\w+\.\w+$/.test(text) ? t(text as 'login.title') : text}`,
  ])
  expect(account.handleLogin.busy).toBe(false)
  expect(seen.went).toEqual([])
})

test('a new terminal is registered by the login that was asked about, to the store shown then', async () => {
  keepText('redirect_after_login', '#/settings')
  const { sms, registration } = await open()
  const asked = { need_register_device: true, store_name: 'store 72', company_name: 'company 7' }
  cloud.replies[BY_SMS] = { data: asked }
  Object.assign(sms.form, { phone: PHONE, smsCode: '123456', rememberMe: true })
  await sms.handleSmsLogin.run()
  expect(registration.dialog).toMatchObject({ visible: true, storeName: 'store 72' })

  // The dialog takes the focus from the phone, which is then looked up once more.
  cloud.replies[STORES] = { data: { companies: [company(7, 71)] } }
  sms.handlePhoneBlur()
  await pass(500)
  expect(sms.lookup.found.selectedStoreId).toBe(71)

  // Asked again, the cloud has registered nothing.
  await registration.confirm.run()
  expect(seen.toasts).toEqual([`error: ${t('login.registerFailed')}`])
  expect(registration.dialog.visible).toBe(true)

  cloud.replies[BY_SMS] = { data: token }
  void registration.confirm.run()
  await pass(300)
  const repeated = { phone: PHONE, sms_code: '123456', store_id: 72, confirm_register: true }
  expect(cloud.bodiesOf(BY_SMS).at(-1)).toMatchObject(repeated)
  expect(registration.dialog.visible).toBe(false)
  expect(keptText('remembered_phone')).toBe(PHONE)
  expect(seen.went).toEqual(['/settings'])
  expect(keptText('redirect_after_login')).toBe('')

  registration.close()
  await registration.confirm.run()
  expect(cloud.bodiesOf(BY_SMS)).toHaveLength(3)
})

test('a terminal moves by the login that was asked about, and not at all when that is refused', async () => {
  keepText('redirect_after_login', '#/settings')
  const { account, swap } = await open()
  const asked = { need_swap_bind: true, registered_store_name: 'store 72', store_name: 'store 71' }
  cloud.replies[LOGIN] = { data: asked }
  Object.assign(account.form, { username: 'wang', password: 'secret' })
  await account.handleLogin.run()
  expect(swap.dialog).toMatchObject({
    visible: true,
    oldStoreName: 'store 72',
    newStoreName: 'store 71',
  })

  cloud.replies[LOGIN] = refusal('', 'busy')
  await swap.confirm.run()
  expect(seen.toasts).toEqual(['error: busy'])
  expect(swap.dialog.visible).toBe(true)

  cloud.replies[LOGIN] = { data: { ...token, user: { ...token.user, is_init: 1 } } }
  void swap.confirm.run()
  await pass(300)
  const repeated = { username: 'wang', password: 'secret', force_bind: 1 }
  expect(cloud.bodiesOf(LOGIN).at(-1)).toMatchObject(repeated)
  expect(swap.dialog.visible).toBe(false)
  expect(seen.went).toEqual(['/print'])
  expect(keptText('redirect_after_login')).toBe('#/settings')
})

test('a made-up account name is changed once, before the page is left', async () => {
  const { account, naming } = await open()
  cloud.replies[LOGIN] = { data: token }
  cloud.replies['/user/user/get-user-info'] = { data: { ...token.user, is_init: 1 } }
  Object.assign(account.form, { username: PHONE, password: 'x' })
  void account.handleLogin.run()
  await pass(300)
  expect(naming.showUsernameTipDialog.value).toBe(true)
  expect(seen.went).toEqual([])

  naming.handleConfirmModify()
  const change = (name: string) =>
    naming.handleSubmitChangeUsername.run(name, account.form.username)
  for (const [name, text] of [
    ['', 'message.inputNewUsername'],
    ['abc', 'message.usernameFormatError'],
    ['a b c d', 'message.usernameFormatError'],
    ['lin_7', 'message.sameUsernameError'],
  ] as const) {
    await change(name)
    expect(naming.newUsernameError.value).toBe(t(text))
  }
  expect(cloud.bodiesOf(RENAME)).toEqual([])
  cloud.replies[RENAME] = refusal('', 'taken')
  await change('12345678')
  expect(naming.newUsernameError.value).toBe('taken')

  cloud.replies[RENAME] = { data: { username: 'lin_new' } }
  await Promise.all([
    change('lin_new'),
    change('lin_new'),
    naming.handleCloseChangeUsernameDialog(),
  ])
  expect(cloud.bodiesOf(RENAME).slice(1)).toEqual([{ user_id: 5, new_username: 'lin_new' }])
  expect(keptText('remembered_username')).toBe('lin_new')
  expect(seen.went).toEqual(['/print'])
})

test('a flag that comes as the text "0" asks nothing, and an account may be named by a number', async () => {
  const { account, naming } = await open()
  cloud.replies[LOGIN] = { data: { ...token, need_swap_bind: '0', need_register_device: 0 } }
  const profile = { ...token.user, username: 13900000000, is_init: '0' }
  cloud.replies['/user/user/get-user-info'] = { data: profile }
  Object.assign(account.form, { username: PHONE, password: 'x' })
  void account.handleLogin.run()
  await pass(300)
  expect(seen.went).toEqual(['/print'])
  await naming.handleSubmitChangeUsername.run(PHONE, account.form.username)
  expect(naming.newUsernameError.value).toBe(t('message.sameUsernameError'))
})

test('who wants no reminder leaves once the cloud knows it', async () => {
  const { naming } = await open()
  const SKIP = '/auth/auto-auth/skip-username-change'
  const goOn = vi.fn()
  await naming.checkUsernameInit(1, 5, goOn)
  cloud.replies[SKIP] = 'unreachable'
  await naming.handleNeverModify.run()
  expect(naming.showUsernameTipDialog.value).toBe(true)
  expect(goOn).not.toHaveBeenCalled()
  cloud.replies[SKIP] = { success: true }
  await naming.handleNeverModify.run()
  expect(cloud.bodiesOf(SKIP)).toEqual([{ user_id: 5 }, { user_id: 5 }])
  expect(naming.showUsernameTipDialog.value).toBe(false)
  expect(goOn).toHaveBeenCalledOnce()
})

test('what the last login remembered is filled in, a given account first', async () => {
  keepText('remembered_username', 'lin')
  expect((await open()).account.form).toMatchObject({ username: 'lin', rememberMe: true })
  page.leave()
  keepText('remembered_phone', PHONE)
  const { tab, sms, showTab } = await open()
  expect(tab.value).toBe('sms')
  await pass(500)
  expect(sms.lookup.found.selectedStoreId).toBe(72)
  sms.form.smsCode = '1'
  showTab('account')
  expect(sms).toMatchObject({
    form: { phone: PHONE, smsCode: '' },
    lookup: { found: { stores: [] } },
  })
  page.leave()
  expect((await open({ username: 'new' })).account.form).toMatchObject({
    username: 'new',
    rememberMe: false,
  })
})
