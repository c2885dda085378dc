import type { CloudId } from '../../src/shared/records/cloud'
import { apiPost } from './client'
import { getDeviceFields } from './device-fields'
import type { Captcha, PhoneCompany, UserInfo } from './records'

/** An id travels only when it names something. */
export const whenAboveZero = (field: string, id: unknown) => (Number(id) > 0 ? { [field]: id } : {})

/** Whether the account may log in here; the failure's code says why not. */
export const checkAccount = async (
  username: string,
  type: 'account' | 'sms' = 'account',
  tenantId: CloudId = 0,
) =>
  apiPost('/auth/auto-auth/check-account', {
    username,
    type,
    tenant_id: tenantId,
    ...(await getDeviceFields()),
  })

/** The stores that an account, else a phone, may log in to. */
export const getPhoneStores = async (phone?: string, tenantId?: CloudId, account?: string) =>
  apiPost<{ companies?: PhoneCompany[] }>('/auth/auto-auth/get-phone-stores', {
    ...(await getDeviceFields()),
    ...(account ? { username: account } : phone && { phone }),
    ...whenAboveZero('tenant_id', tenantId),
  })

export const logoutApi = () => apiPost('/auth/auto-auth/logout')

export const getCaptcha = () => apiPost<Captcha>('/auth/auto-auth/get-captcha')

export const sendSms = (
  phone: string,
  captchaId: string,
  selectedIndex: number[],
  scene = 'register',
  tenantId?: CloudId,
) =>
  apiPost('/auth/auto-auth/send-sms', {
    phone,
    captcha_id: captchaId,
    selected_index: selectedIndex,
    scene,
    ...whenAboveZero('tenant_id', tenantId),
  })

export const changeUsername = (userId: CloudId, newUsername: string) =>
  apiPost<{ username?: string }>('/auth/auto-auth/change-username', {
    user_id: userId,
    new_username: newUsername,
  })

export const skipUsernameChange = (userId: CloudId) =>
  apiPost('/auth/auto-auth/skip-username-change', { user_id: userId })

/** The printing platform numbers companies and stores in its own way. */
export const resolveQvdIds = (tenantId?: CloudId | null, storeId?: CloudId | null) =>
  apiPost<{ qvd_tenant_id?: CloudId; qvd_store_id?: CloudId }>('/auth/auto-auth/resolve-qvd-ids', {
    tenant_id: tenantId ?? 0,
    store_id: storeId ?? 0,
  })

export const getUserInfo = () => apiPost<UserInfo>('/user/user/get-user-info')

/** An address that logs the operator in to the store's administration. */
export const getAdminDomain = (storeId?: CloudId) =>
  apiPost<{ autoLoginUrl?: string; domain?: string }>('/user/user/get-admin-domain', {
    ...(storeId && { store_id: storeId }),
  })
