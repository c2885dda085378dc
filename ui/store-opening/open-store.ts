import type { CloudId } from '../../src/shared/records/cloud'
import { checkOpenStore, openStore } from '../api/merchants'
import type { OpenStoreRequest, OpenStoreResult } from '../api/records'
import { keepText } from '../browser-storage'
import { t } from '../i18n'
import { accepted } from './accepted'
import { buildAdminUsername } from './admin-account'
import type { OpeningAgent } from './api-agent'

export type UserType = 'new' | 'old' | 'zombie'
/** Start anew, or go on with the old company and its stores. */
export type OpeningChoice = 'new' | 'reuse_erp'

/** Who opens a store, as his phone's check told. */
export interface Opener {
  phone: string
  smsCode: string
  userType: string
  /** made by somebody who has been inactive for long */
  zombieChoice?: OpeningChoice | null
}

/** What the forms hold. */
export interface StoreForm {
  companyName: string
  storeName: string
  /** only of a known merchant: the company that he chose, and one of its stores, or none */
  erpTenantId?: CloudId
  subdomain?: string
  selectedStores?: CloudId[]
}

/** Nothing as long as an inactive merchant has not chosen. */
export function openingChoice(
  userType: string,
  zombieChoice?: OpeningChoice | null,
): OpeningChoice | undefined {
  if (userType === 'zombie') return zombieChoice ?? undefined
  return ({ new: 'new', old: 'reuse_erp' } as const)[userType]
}

export function buildOpenStoreParams(
  { phone, smsCode, userType }: Opener,
  choice: OpeningChoice,
  form: StoreForm,
  { unit, duration, product_id }: OpeningAgent['storeParams'],
): OpenStoreRequest {
  const { companyName: company, storeName: store_name, selectedStores = [] } = form
  const who = { phone, sms_code: smsCode, user_type: userType, choice }
  const store = { store_name, product_id, duration, unit, type: 'self-print' }
  if (choice === 'new') return { ...who, company, stores: [store] }
  return {
    ...who,
    erp_tenant_id: form.erpTenantId,
    company,
    domain: form.subdomain ?? '',
    stores: [{ ...store, tenant_store_id: selectedStores[0] ?? null }],
  }
}

/** A store that is being made, and its administrator. */
export interface OpenedStore {
  tenantId: number
  storeIds: number[]
  domain: string
  adminUsername: string
  /** empty when the cloud gave the initial one; lives in memory only */
  adminPassword: string
  adminUrl: string
  accessToken: string
}

/** Asks whether this merchant may open the store; fails with the cloud's reason when not. */
export async function checkOpening({ phone, erp_tenant_id }: OpenStoreRequest): Promise<void> {
  accepted(await checkOpenStore(phone, erp_tenant_id), t('register.openStoreFailedRetry'))
}

/** Sends the request to whoever opens stores; fails with the reason of a refusal, else the given one. */
export async function sendOpening(
  request: OpenStoreRequest,
  { apiAgentBaseUrl, storeParams }: OpeningAgent,
  otherwise = t('register.openStoreFailedRetry'),
): Promise<OpenStoreResult> {
  // An agent's address carries its token behind the question mark.
  console.log('开店请求, apiAgentBaseUrl:', apiAgentBaseUrl.split('?')[0])
  const reply = await openStore(request, apiAgentBaseUrl, storeParams.open_store_path)
  console.log('开店响应:', reply.code, reply.message)
  return accepted(reply, otherwise).data ?? {}
}

const whole = (id: unknown) => Number.parseInt(String(id), 10) || 0

/** What the answer tells of the new store. */
export function openedStore(result: OpenStoreResult, sentDomain = ''): OpenedStore {
  const tenantId = whole(result.tenant_id || result.id)
  const storeIds = Array.isArray(result.store_id) ? result.store_id.map(whole) : []
  return {
    tenantId,
    storeIds,
    domain: result.domain || sentDomain,
    adminUsername: buildAdminUsername(tenantId, storeIds[0]),
    adminPassword: result.admin_password || result.adminPwd || '',
    adminUrl: result.admin_url ?? '',
    accessToken: result.access_token ?? '',
  }
}

/** From now on the page's requests speak for the new store. */
export function speakForStore({ accessToken }: OpenedStore) {
  if (accessToken) keepText('access_token', accessToken)
}
