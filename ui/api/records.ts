import type { SwitchConfig } from '../../src/shared/records/app-config'
import type { CloudId } from '../../src/shared/records/cloud'

/** The cloud's profile of the account that is logged in. */
export interface UserInfo {
  id?: CloudId
  user_id?: CloudId
  username?: string
  /** 1 when the cloud has made up the account's name */
  is_init?: number
  tenant_id?: CloudId
  store_id?: CloudId
  terminal_id?: CloudId
  store_name?: string
  depart_name?: string
  roles?: string[]
  avatar?: string
  avatar_url?: string
  headimgurl?: string
  mobile?: string
  phone?: string
  stores?: unknown
  [field: string]: unknown
}

/** What a sign-in is answered: a token, or a decision that it asks for. */
export interface LoginResponse {
  token?: string
  access_token?: string
  user?: UserInfo
  terminal_id?: CloudId
  uninstall_token?: string
  switch_config?: Partial<SwitchConfig>
  is_new_device?: boolean
  registered_store_name?: string
  is_init?: number
  need_register_device?: boolean
  need_swap_bind?: boolean
  registered_store_id?: CloudId
  registered_company_name?: string
  store_id?: CloudId
  store_name?: string
  company_name?: string
  username?: string
  phone?: string
  error_code?: string
}

export interface Credentials {
  username: string
  password: string
  rememberMe?: boolean
  tenant_id?: CloudId
  store_id?: CloudId
  force_bind?: boolean
  confirm_register?: boolean
}

export interface SmsCredentials {
  phone: string
  sms_code: string
  rememberMe?: boolean
  tenant_id?: CloudId
  store_id?: CloudId
  force_bind?: boolean
}

export interface PhoneStore {
  store_id: CloudId
  store_name: string
}
export interface PhoneCompany {
  tenant_id: CloudId
  company_name?: string
  stores?: PhoneStore[]
}

export interface Captcha {
  captcha_id: string
  /** nine icons, row by row */
  grid: string[]
  target_icons?: string[]
}

/** A merchant's company that the cloud knows for a phone. */
export interface ErpTenant {
  tenant_id: CloudId
  fullname?: string
  company_name?: string
  domain?: string
  /** "emp": the phone is an employee's, who cannot open stores */
  role?: string
  total_stores?: number
  loginable_stores?: number
  stores?: ErpStore[] | Record<string, ErpStore>
}
export interface ErpStore {
  tenant_store_id?: CloudId
  store_id?: CloudId
  id?: CloudId
  store_name?: string
  name?: string
}

export interface CheckUserResult {
  erp_tenants?: ErpTenant[]
  user_id?: number
  user_type?: 'new' | 'old' | 'zombie'
  source_device?: number
  source_place?: number
  mobile_occupied?: boolean | number
  mobile_occupied_source?: string
  mobile_reuse_blocked?: boolean | number
}

/** Where and how new stores are opened. */
export interface ApiAgent {
  api_agent?: string
  store_params?: {
    unit?: unknown
    duration?: unknown
    product_id?: unknown
    open_store_path?: string
    open_store_status_path?: string
  }
}

export interface OpenStoreRequest {
  phone: string
  sms_code: string
  user_type: string
  choice: string
  erp_tenant_id?: CloudId
  company: string
  domain?: string
  stores: Record<string, unknown>[]
}

export interface OpenStoreResult {
  tenant_id?: CloudId
  id?: CloudId
  store_id?: CloudId | CloudId[]
  domain?: string
  access_token?: string
  admin_username?: string
  admin_password?: string
  /** the same, as some agents name it */
  adminPwd?: string
  admin_url?: string
}

/** A company whose store accounts a phone may give a new password. */
export interface ResetTarget {
  tenant_id: CloudId
  tenant_name?: string
  stores?: { id: CloudId; name?: string }[]
}

/** The one account that the cloud takes to be meant. */
export interface ResetChoice {
  tenant_id?: CloudId
  tenant_name?: string
  store_id?: CloudId
  store_name?: string
}
