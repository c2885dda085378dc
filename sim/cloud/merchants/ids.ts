import type { Shop } from '../shop'
import { nextId } from '../shop-queries'
import type { Company } from './merchant-side'

const isOnPlatform = ({ stores }: Shop, tenant: number, store: number) =>
  stores.some(({ tenant_id, store_id }) => tenant_id === tenant && store_id === store)

/** The numbers that the printing platform gives a company and its store; 0 for what it does not know. */
export function platformIds(shop: Shop, tenant: number, store: number) {
  if (isOnPlatform(shop, tenant, store)) return { qvd_tenant_id: tenant, qvd_store_id: store }
  const company = shop.companies.find(({ tenant_id }) => tenant_id === tenant)
  const printing = company?.stores.find(({ store_id }) => store_id === store)
  return {
    qvd_tenant_id: company?.platform_id ?? 0,
    qvd_store_id: printing?.platform_id ?? 0,
  }
}

/** A number for a new store of a company, with which the pair of both is none of the printing platform's. */
export function newStoreId(shop: Shop, { tenant_id }: Company) {
  const used = shop.companies.flatMap(({ stores }) => stores.map(({ store_id }) => store_id))
  return free(nextId(used, 2001), (id) => isOnPlatform(shop, tenant_id, id))
}

/** The same for the printing platform. */
export function newPlatformStoreId({ stores, companies }: Shop, tenant: number) {
  const known = companies.find(({ tenant_id }) => tenant_id === tenant)
  return free(
    nextId(
      stores.map(({ store_id }) => store_id),
      2001,
    ),
    (id) => known?.stores.some(({ store_id }) => store_id === id) ?? false,
  )
}

function free(first: number, isTaken: (id: number) => boolean) {
  let id = first
  while (isTaken(id)) id += 1
  return id
}
