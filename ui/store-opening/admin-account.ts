import type { CloudId } from '../../src/shared/records/cloud'
import { API_CONFIG } from '../api/config'
import { deploymentTexts } from '../deployment-texts'

/** What the cloud gives the administrator of a new store, unless its reply names another. */
export const initialPassword = () => deploymentTexts().initialPassword ?? ''

const inFourSigns = (id: number) => id.toString(36).toUpperCase().padStart(4, '0').slice(-4)

/** The name that the cloud gives the administrator of a new store. */
export function buildAdminUsername(tenantId?: CloudId | null, storeId?: CloudId | null): string {
  const ids = [Number(tenantId), Number(storeId)]
  return ids.every((id) => id > 0) ? ids.map(inFourSigns).join('') : 'admin'
}

/** Where the store is administered; empty when nothing is known. */
export function adminAddress(adminUrl: string, domain: string): string {
  const { STORE_URL_MODE, STORE_PATH_BASE, STORE_DOMAIN_SUFFIX } = API_CONFIG
  if (adminUrl || !domain) return adminUrl
  if (STORE_URL_MODE === 'path') return STORE_PATH_BASE + domain
  return `http://${domain}${STORE_DOMAIN_SUFFIX}`
}

export interface NewAdmin {
  tenantId?: CloudId
  storeIds?: CloudId[]
  adminUsername?: string
  adminPassword?: string
}

/** Whom to log in as in a new store. */
export const adminOf = ({ tenantId, storeIds, adminUsername, adminPassword }: NewAdmin) => ({
  username: adminUsername || buildAdminUsername(tenantId, storeIds?.[0]),
  password: adminPassword || initialPassword(),
})
