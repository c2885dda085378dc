import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import { getUserInfo, logoutApi } from '../api/account'
import { getDeviceFields } from '../api/device-fields'
import { onForcedLogout } from '../api/forced-logout'
import type { Credentials, LoginResponse, SmsCredentials, UserInfo } from '../api/records'
import { errorCodeOf, RequestError } from '../api/request-error'
import {
  contentOf,
  login as loginApi,
  loginBySmsApi,
  recordTerminal,
  registerDeviceBySmsLogin,
  registerDeviceLogin,
  tokenOf,
} from '../api/sign-in'
import { forget, keepText, keptText } from '../browser-storage'
import { t } from '../i18n'
import { isOn } from '../is-on'

interface SignedIn {
  success: true
  is_new_device: boolean
  registered_store_name: string
  /** 1 when the cloud has made up the account's name */
  is_init: number
  user_id: CloudId
}
/** This PC belongs to another store and can be moved. */
interface RebindNeeded {
  need_swap_bind: true
  registered_store_id?: CloudId
  registered_store_name: string
  registered_company_name: string
  store_id?: CloudId
  store_name: string
  company_name: string
  username?: string
  phone?: string
}
/** This PC belongs to no store yet. */
interface RegistrationNeeded {
  need_register_device: true
  store_id?: CloudId
  store_name: string
  company_name: string
  username?: string
  phone?: string
}
/** What a sign-in has come to, when the request itself did not fail. */
export type LoginOutcome = SignedIn | RebindNeeded | RegistrationNeeded | { success: false }

/** A refusal because the account belongs elsewhere. */
export interface MismatchError extends Error {
  error_code: string
  registered_store_name: string
}

type By = { username: string } | { phone: string }

/** Tells the page that the terminal's binding may have changed. */
const tellBinding = () => window.dispatchEvent(new Event('device-binding-updated'))

export const useUserStore = defineStore('user', () => {
  const token = ref(keptText('access_token'))
  const userInfo = ref<UserInfo | null>(null)
  const isLoading = ref(false)
  const isLoggedIn = computed(() => token.value !== '')

  function setToken(value: string) {
    token.value = value
    if (value) keepText('access_token', value)
    else forget('access_token')
  }

  function clearSession() {
    setToken('')
    userInfo.value = null
    forget('terminalInfo')
  }

  /** Every attempt ends the present login, also one that fails. */
  async function busy<Result>(work: () => Promise<Result>, isBinding = true) {
    clearSession()
    isLoading.value = true
    try {
      return await work()
    } catch (error) {
      // Perhaps only the answer was lost, and the terminal belongs to its new store.
      if (isBinding && error instanceof RequestError && !error.status) tellBinding()
      throw error
    } finally {
      isLoading.value = false
    }
  }

  const login = ({ ...credentials }: Credentials) =>
    busy(
      async () => {
        const result = contentOf(await loginApi(credentials).catch(explained))
        const { username, rememberMe } = credentials
        return outcomeOf(result, { username }, () =>
          rememberMe ? keepText('remembered_username', username) : forget('remembered_username'),
        )
      },
      credentials.force_bind === true || credentials.confirm_register === true,
    )

  const loginBySms = ({ ...credentials }: SmsCredentials) =>
    busy(async () => {
      const result = contentOf(await loginBySmsApi(credentials).catch(explained))
      const { phone, rememberMe } = credentials
      return outcomeOf(result, { phone }, () =>
        rememberMe ? keepText('remembered_phone', phone) : forget('remembered_phone'),
      )
    }, credentials.force_bind === true)

  const registerDevice = (credentials: Credentials) =>
    busy(() => registered(registerDeviceLogin(credentials)))

  const registerDeviceBySms = (credentials: SmsCredentials) =>
    busy(() => registered(registerDeviceBySmsLogin(credentials)))

  async function outcomeOf(
    result: LoginResponse,
    by: By,
    remember: () => void,
  ): Promise<LoginOutcome> {
    const { registered_store_name = '', company_name = '', store_id } = result
    const who = 'phone' in by ? { phone: result.phone ?? by.phone } : namedIn(result, by.username)
    if (isOn(result.need_swap_bind)) {
      const { registered_store_id, registered_company_name = '', store_name = '' } = result
      const registered = { registered_store_id, registered_store_name, registered_company_name }
      return { need_swap_bind: true, ...registered, store_id, store_name, company_name, ...who }
    }
    if (isOn(result.need_register_device)) {
      const store_name = result.store_name || t('login.currentStoreFallback')
      return { need_register_device: true, store_id, store_name, company_name, ...who }
    }
    if (!tokenOf(result)) return { success: false }
    await takeLogin(result)
    remember()
    tellBinding()
    return {
      success: true,
      is_new_device: isOn(result.is_new_device),
      registered_store_name,
      is_init: isOn(userInfo.value?.is_init ?? result.is_init) ? 1 : 0,
      user_id: userInfo.value?.id ?? userInfo.value?.user_id ?? 0,
    }
  }

  async function registered(request: ReturnType<typeof registerDeviceLogin>) {
    const result = contentOf(await request)
    // Asked once more, the cloud has registered nothing.
    if (isOn(result.need_register_device) || isOn(result.need_swap_bind)) {
      throw new RequestError(t('login.registerFailed'))
    }
    if (tokenOf(result)) {
      if (result.user) await recordTerminal(result, (await getDeviceFields()).device_unique_id)
      await takeLogin(result)
    }
    tellBinding()
    return { success: true, is_new_device: true } as const
  }

  async function takeLogin(result: LoginResponse) {
    setToken(tokenOf(result))
    if (result.user) userInfo.value = result.user
    await fetchUserInfo().catch(() => {}) // told already; the login stands without it
  }

  async function fetchUserInfo() {
    const mine = token.value
    try {
      const profile = contentOf(await getUserInfo())
      // Of an account that has left meanwhile nothing may come back.
      if (token.value === mine) userInfo.value = profile
      return profile
    } catch (error) {
      console.error('[User] the profile cannot be read:', error)
      throw error
    }
  }

  async function logout() {
    const mine = token.value
    try {
      await logoutApi()
    } catch (error) {
      console.error('[User] the cloud was not told of the logout:', error)
    }
    // While the cloud was slow somebody else has logged in.
    if (token.value && token.value !== mine) return
    clearSession()
    tellBinding()
  }

  onForcedLogout(() => {
    token.value = ''
    userInfo.value = null
  })

  return {
    token,
    userInfo,
    isLoading,
    isLoggedIn,
    setToken,
    login,
    loginBySms,
    registerDevice,
    registerDeviceBySms,
    logout,
    fetchUserInfo,
  }
})

const namedIn = (result: LoginResponse, username: string) => ({
  username: result.username ?? username,
})

/** An account of another store or company is told as such, with the store that it belongs to. */
function explained(error: unknown): never {
  const error_code = errorCodeOf(error)
  if (error_code !== 'store_mismatch' && error_code !== 'tenant_mismatch') throw error
  const { data, status } = error as RequestError
  const inside = data?.data as { registered_store_name?: string } | undefined
  const told = String(data?.message || t('login.accountStoreMismatch'))
  throw Object.assign(new RequestError(told, status, data), {
    error_code,
    registered_store_name: inside?.registered_store_name ?? '',
  }) satisfies MismatchError
}
