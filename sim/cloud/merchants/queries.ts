import type { Shop } from '../shop'
import { type Company, type Merchant, merchant } from './merchant-side'

/** Whose phone it is; a strange one belongs to a newcomer. */
export const holderOf = (shop: Shop, phone: unknown): Merchant =>
  shop.phones.find((one) => one.phone === phone) ??
  merchant(String(phone), 'registered here', { user_type: 'new' })

export const companiesOf = (shop: Shop, ids: number[]) =>
  shop.companies.filter(({ tenant_id }) => ids.includes(tenant_id))

/** The stores of a company that a terminal can serve. */
export const printingStores = ({ stores }: Company) =>
  stores
    .filter(({ platform_id }) => platform_id !== null)
    .map(({ store_id, store_name }) => ({ store_id, store_name }))

export const isNameTaken = ({ companies }: Shop, name: unknown) =>
  companies.some(({ fullname }) => fullname === name)
