/*
 * Looks up shop data for other modules and counts out new ids, without changing the shop.
 */
import type { Account, Shop } from './shop'

/**
 * An unknown store does not throw: its id comes back with tenant 0, empty names and no hours.
 */
export function storeInfo(shop: Shop, storeId: number) {
  const store = shop.stores.find(({ store_id }) => store_id === storeId)
  const merchant = shop.merchants.find(({ tenant_id }) => tenant_id === store?.tenant_id)
  return {
    store_id: storeId,
    tenant_id: store?.tenant_id ?? 0,
    store_name: store?.store_name ?? '',
    company_name: merchant?.company_name ?? '',
    business_hours_mode: store?.business_hours_mode ?? 1,
    business_hours: store?.business_hours ?? null,
  }
}

/** The account as the terminal's screens show it. */
export function profileOf(shop: Shop, { password: _, ...account }: Account) {
  const { tenant_id, store_name, company_name } = storeInfo(shop, account.store_id)
  return { is_init: 0, ...account, tenant_id, store_name, company_name }
}

/**
 * One above the highest id, so gaps stay unfilled: 3 and 1 give 4, an empty list gives `first`.
 */
export const nextId = (used: number[], first: number) => Math.max(first - 1, ...used) + 1
