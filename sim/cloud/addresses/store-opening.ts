/*
 * Checks and carries out the opening of a store for a merchant, and tells whether an opening is
 * still under way. The business addresses and the agent's lead to the same two handlers, but the
 * agent's calls must first pass a token check. An opening goes through the form of the body, the
 * SMS code and the rights of the phone's holder before the company is looked up or made. Refusals
 * are returned, not thrown, so in a `??` chain the first one wins and undefined means go on.
 */
import { anyText, count, id, listOf, oneOf, optional, orNull, record, text } from '../forms'
import type { Company } from '../merchants/merchant-side'
import { beginOpening } from '../merchants/openings'
import { companiesOf, holderOf, isNameTaken, printingStores } from '../merchants/queries'
import { malformed, ok, type Reply, refused } from '../replies'
import type { Shop } from '../shop'
import { nextId } from '../shop-queries'
import { newToken } from '../sign-in'
import { codeRefusal } from '../sms-codes'
import type { Addresses, Call } from '.'

/** New stores, opened by the business API or by the agent. */
export const storeOpening: Addresses = {
  'POST /auth/tenant/check-open-store': ({ shop, body }) => {
    const wrong = record({ phone: text, erp_tenant_id: count })(body)
    return wrong ? malformed(wrong) : (openingRefusal(shop, body) ?? ok())
  },

  'POST /auth/tenant/open-store': openStore,
  'POST /auth/tenant/open-store-status': openStoreStatus,

  /** The agent is a service of its own, which knows its callers by the token in its address alone. */
  'POST /activity/coupon/qvd-open-store': (call) => strangerRefusal(call) ?? openStore(call),
  'POST /activity/coupon/qvd-open-store-status': (call) =>
    strangerRefusal(call) ?? openStoreStatus(call),
}

function openingRefusal(shop: Shop, { phone, erp_tenant_id = 0 }: Record<string, unknown>) {
  // An erp_tenant_id of 0, the default, means no existing company is named, so the ownership test
  // is skipped and only the account counts.
  const { user_id, owns } = holderOf(shop, phone)
  if (user_id === null) return refused('请先注册商户管理员账号')
  if (erp_tenant_id && !owns.includes(Number(erp_tenant_id))) return refused('您无权为该企业开店')
}

/**
 * The fallback address only gives `new URL` something to parse, as it would throw on an empty one.
 */
const agentToken = ({ opening_rules }: Shop) =>
  new URL(opening_rules.agent || 'http://none').searchParams.get('access-token')

function strangerRefusal({ shop, body, query }: Call): Reply | undefined {
  const token = agentToken(shop)
  // The token must stand in both places, with an underscore in the body and a hyphen in the query.
  // The bare return lets the call through.
  if (body.access_token === token && query['access-token'] === token) return
  return malformed('access_token must be the one in the address of the agent')
}

const order = {
  phone: text,
  sms_code: anyText,
  user_type: oneOf('new', 'old', 'zombie'),
  company: anyText,
  stores: listOf(
    record({
      store_name: text,
      product_id: count,
      duration: count,
      unit: text,
      type: oneOf('self-print'),
      tenant_store_id: optional(orNull(count)),
    }),
  ),
}
/**
 * `company` is set again after the spread, so the stricter rule for newcomers replaces the one in
 * `order`.
 */
const newcomers = record({ ...order, choice: oneOf('new'), company: text })
const knownMerchants = record({
  ...order,
  choice: oneOf('reuse_erp'),
  erp_tenant_id: count,
  domain: anyText,
})

function openStore({ shop, body }: Call): Reply {
  // Any choice other than 'new' is judged by the second form, whose own `choice` rule then refuses
  // values it does not know.
  const wrong = (body.choice === 'new' ? newcomers : knownMerchants)(body)
  if (wrong) return malformed(wrong)
  const refusal = codeRefusal(shop, body.phone, body.sms_code) ?? openingRefusal(shop, body)
  if (refusal) return refusal
  const [wish] = body.stores as { store_name: string; tenant_store_id?: number | null }[]
  if (!wish) return malformed('stores must name a store')

  // A newcomer names no company, so 0 is looked up. Only when nothing is found does the name have
  // to be free and a company get made.
  const [known] = companiesOf(shop, [Number(body.erp_tenant_id ?? 0)])
  if (!known && isNameTaken(shop, body.company)) return refused('该商户名称已被使用，请修改')
  const phone = String(body.phone)
  const company = known ?? newCompany(shop, String(body.company), phone)
  const { tenant_store_id = null, store_name } = wish
  // Stores that print already and openings still under way both count, so the same store cannot be
  // begun twice.
  const begun = [...printingStores(company), ...shop.openings]
  if (begun.some(({ store_id }) => store_id === tenant_store_id)) {
    return refused('该门店已开通自助打印')
  }
  const opening = beginOpening(shop, company, { phone, store_name, tenant_store_id })
  return ok({
    tenant_id: opening.tenant_id,
    store_id: [opening.store_id],
    domain: company.domain,
    admin_url: '',
    admin_password: shop.opening_rules.password,
    access_token: newToken(shop, opening.username),
  })
}

/**
 * The domain follows from the id: tenant 1005 gets m1005. The id also goes onto the holder's
 * `owns`, the list that openingRefusal consults when a later call names this company.
 */
function newCompany(shop: Shop, fullname: string, phone: string): Company {
  const tenant_id = nextId(
    shop.companies.map((company) => company.tenant_id),
    1001,
  )
  const company = { tenant_id, fullname, domain: `m${tenant_id}`, platform_id: null, stores: [] }
  shop.companies.push(company)
  holderOf(shop, phone).owns.push(tenant_id)
  return company
}

function openStoreStatus({ shop, body }: Call): Reply {
  const wrong = record({ tenant_id: id, store_id: optional(listOf(id)) })(body)
  if (wrong) return malformed(wrong)
  // Status stays 0 while at least one opening of the tenant is listed, and is 1 otherwise.
  const isMaking = shop.openings.some(({ tenant_id }) => tenant_id === Number(body.tenant_id))
  return ok({ status: isMaking ? 0 : 1 })
}
