/*
 * Opens a store in two stages. The first enters it at the company and notes an opening with the
 * future login; the second, once the time is over, gives it numbers on the printing platform and
 * adds the store and its administrator there. No timer runs here, so a store appears only when
 * finishOpenings is called.
 */
import deployment from '../../../deployment.json'
import type { Shop } from '../shop'
import { nextId } from '../shop-queries'
import { newPlatformStoreId, newStoreId } from './ids'
import type { Company, StoreOpening } from './merchant-side'

interface Wish {
  phone: string
  store_name: string
  /** one of the company's stores that does not print yet */
  tenant_store_id: number | null
}

/** Begins to make a store; it is there when its time is over. */
export function beginOpening(shop: Shop, company: Company, wish: Wish): StoreOpening {
  // A store that the company already has keeps its id and its name, whatever name the wish gives.
  // With null or an unknown id a new one is made.
  const store = company.stores.find(({ store_id }) => store_id === wish.tenant_store_id) ?? {
    store_id: newStoreId(shop, company),
    store_name: wish.store_name,
    platform_id: null,
  }
  if (!company.stores.includes(store)) company.stores.push(store)
  const opening: StoreOpening = {
    tenant_id: company.tenant_id,
    store_id: store.store_id,
    phone: wish.phone,
    username: [company.tenant_id, store.store_id].map(inFourSigns).join(''),
    password: shop.opening_rules.password || deployment.texts.initialPassword,
    begun_at: new Date().toISOString(),
  }
  shop.openings.push(opening)
  return opening
}

/**
 * Base 36, padded to four: company 1002 gives 00RU and store 2004 gives 01JO, together 00RU01JO.
 * From 1679616 on, the leading signs are cut off, and different ids can look alike.
 */
const inFourSigns = (id: number) => id.toString(36).toUpperCase().padStart(4, '0').slice(-4)

/** Brings the stores whose time is over, each with its administrator's account. */
export function finishOpenings(shop: Shop) {
  // The rule is read at each call, so changing it also affects openings that have begun.
  const isOver = ({ begun_at }: StoreOpening) =>
    Date.now() - Date.parse(begun_at) >= shop.opening_rules.takes
  for (const opening of shop.openings.filter(isOver)) finish(shop, opening)
  shop.openings = shop.openings.filter((opening) => !isOver(opening))
}

function finish(shop: Shop, { tenant_id, store_id, phone, username, password }: StoreOpening) {
  const company = shop.companies.find((one) => one.tenant_id === tenant_id)
  const store = company?.stores.find((one) => one.store_id === store_id)
  if (!company || !store) return // edited away by hand meanwhile
  // Only the first store of a company makes it a merchant on the platform; later ones join the
  // same number.
  company.platform_id ??= newMerchant(shop, company.fullname)
  // Needs the company's platform number from the line above, to avoid pairs that mean something on
  // the merchants' side: for tenant 1001 the id 2005 is passed over, as company 1001 has a store
  // 2005.
  store.platform_id = newPlatformStoreId(shop, company.platform_id)
  shop.stores.push({
    store_id: store.platform_id,
    tenant_id: company.platform_id,
    store_name: store.store_name,
    business_hours_mode: 1,
    business_hours: { start: '09:00', end: '18:00' },
  })
  shop.accounts.push({
    id: nextId(
      shop.accounts.map(({ id }) => id),
      1,
    ),
    username,
    password,
    mobile: phone,
    store_id: store.platform_id,
    roles: ['店长'],
  })
}

function newMerchant({ merchants }: Shop, company_name: string) {
  const tenant_id = nextId(
    merchants.map((merchant) => merchant.tenant_id),
    1001,
  )
  merchants.push({ tenant_id, company_name })
  return tenant_id
}
