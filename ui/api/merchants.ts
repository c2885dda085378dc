import type { CloudId } from '../../src/shared/records/cloud'
import { apiCreate, apiPost } from './client'
import type {
  ApiAgent,
  CheckUserResult,
  ErpTenant,
  OpenStoreRequest,
  OpenStoreResult,
} from './records'

export const checkUser = (phone: string, smsCode: string) =>
  apiPost<CheckUserResult>('/auth/tenant/check-user', { phone, sms_code: smsCode })

export const registerComUser = (body: {
  phone: string
  sms_code: string
  user_type: string
  choice: string
}) => apiCreate<{ user_id?: number; access_token?: string }>('/auth/tenant/register-com-user', body)

export const checkOpenStore = (phone: string, erpTenantId?: CloudId | null) =>
  apiPost('/auth/tenant/check-open-store', { phone, erp_tenant_id: erpTenantId ?? 0 })

/** Opens a store, at the agent where there is one. */
export const openStore = (request: OpenStoreRequest, agent?: string, path?: string) =>
  atAgent<OpenStoreResult>(apiCreate, 'open-store', request, agent, path)

export interface OpeningQuestion {
  tenant_id: CloudId
  store_id?: CloudId[]
  access_token?: string
}

/** 0 while the store is being made, 1 when it is there. */
export const openStoreStatus = (question: OpeningQuestion, agent?: string, path?: string) =>
  atAgent<{ status?: number }>(apiPost, 'open-store-status', question, agent, path)

function atAgent<Data>(
  send: typeof apiCreate,
  name: string,
  body: object,
  agent?: string,
  path?: string,
) {
  if (!agent) return send<Data>(`/auth/tenant/${name}`, body)
  const [base, ...rest] = agent.split('?')
  const query = rest.join('?')
  const given = new URLSearchParams(query)
  const address = `${base}${path || `/activity/coupon/qvd-${name}`}${query && `?${query}`}`
  const access_token = given.get('access-token') || given.get('access_token') || ''
  return send<Data>(address, { ...body, access_token })
}

export const checkCompany = (companyName: string) =>
  apiPost<{ available?: boolean }>('/auth/tenant/check-company', { company_name: companyName })

export const getApiAgent = (userId: CloudId) =>
  apiPost<ApiAgent>('/auth/tenant/get-api-agent', { user_id: userId })

export const getWebsiteDomain = () =>
  apiPost<{ website_domain?: string }>('/auth/tenant/get-website-domain', {})

interface TenantStore {
  store_id?: CloudId
  tenant_store_id?: CloudId
  store_name?: string
}
export const getTenantStores = (tenantId: CloudId) =>
  apiPost<{ stores?: TenantStore[] }>('/auth/tenant/get-stores', { tenant_id: tenantId })

export const getErpStores = (userId: CloudId) =>
  apiPost<{ erp_tenants?: ErpTenant[] }>('/auth/tenant/get-erp-stores', { user_id: userId })
