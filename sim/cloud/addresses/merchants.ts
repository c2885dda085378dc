/*
 * Answers for merchants: who holds a phone, registering him, and which companies and stores are
 * his. Checking and registering both ask for an SMS code and then work on the holder that holderOf
 * gives for the phone. The store lists go the other way, from an id in the call to companies, and
 * tell stores already open for printing from those that are not. Registration is the only call
 * here that changes the holder, and its user_id is what get-erp-stores later looks up.
 */
import deployment from '../../../deployment.json'
import { count, id, oneOf, record, text } from '../forms'
import { platformIds } from '../merchants/ids'
import type { Company } from '../merchants/merchant-side'
import { companiesOf, holderOf, isNameTaken, printingStores } from '../merchants/queries'
import { malformed, ok, refused } from '../replies'
import { nextId } from '../shop-queries'
import { newToken } from '../sign-in'
import { codeRefusal } from '../sms-codes'
import type { Addresses } from '.'

/** The merchants' side of the service: who somebody is, and his companies and stores. */
export const merchants: Addresses = {
  'POST /auth/tenant/check-user': ({ shop, body }) => {
    const wrong = record({ phone: text, sms_code: text })(body)
    if (wrong) return malformed(wrong)
    const refusal = codeRefusal(shop, body.phone, body.sms_code)
    if (refusal) return refusal
    // Takes the holder's inner fields out, so that only the rest is told. The company ids in owns
    // and works_for go out as summaries with a role instead.
    const { phone: _, who: __, owns, works_for, ...told } = holderOf(shop, body.phone)
    return ok({
      ...told,
      erp_tenants: [
        ...companiesOf(shop, owns).map((company) => ({ ...summaryOf(company), role: 'boss' })),
        ...companiesOf(shop, works_for).map((company) => ({ ...summaryOf(company), role: 'emp' })),
      ],
    })
  },

  'POST /auth/tenant/register-com-user': ({ shop, body }) => {
    const wrong = record({
      phone: text,
      sms_code: text,
      user_type: oneOf('new', 'zombie'),
      choice: oneOf('', 'new', 'reuse_erp'),
    })(body)
    if (wrong) return malformed(wrong)
    const refusal = codeRefusal(shop, body.phone, body.sms_code)
    if (refusal) return refusal
    const holder = holderOf(shop, body.phone)
    // A registered phone stops here, since a successful registration sets user_type to 'old'
    // below.
    if (holder.user_type === 'old') return refused('该手机号已注册商户账号')
    const isReuse = body.choice === 'reuse_erp'
    // Each choice has its own block. A phone with mobile_occupied set but mobile_reuse_blocked
    // unset can register with reuse_erp, but is refused with any other choice.
    if (isReuse ? holder.mobile_reuse_blocked : holder.mobile_occupied) {
      return refused('该手机号已被其他商户占用')
    }
    // A holder who already has a user_id keeps it; otherwise one is drawn with regard to the ids
    // of all phones, where a phone without an id counts as 0.
    holder.user_id ??= nextId(
      shop.phones.map(({ user_id }) => user_id ?? 0),
      501,
    )
    holder.user_type = 'old'
    // Without reuse the merchant starts with no companies of his own; with reuse_erp the ones in
    // owns stay.
    if (!isReuse) holder.owns = []
    // Filtering before appending leaves the holder in the list exactly once, whether or not he was
    // in it before.
    shop.phones = [...shop.phones.filter((one) => one !== holder), holder]
    return ok({ user_id: holder.user_id, access_token: newToken(shop, null) })
  },

  'POST /auth/tenant/check-company': ({ shop, body }) => {
    const wrong = record({ company_name: text })(body)
    if (wrong) return malformed(wrong)
    return ok({ available: !isNameTaken(shop, body.company_name) })
  },

  'POST /auth/tenant/get-api-agent': ({ shop, body }) => {
    const wrong = record({ user_id: count })(body)
    if (wrong) return malformed(wrong)
    return ok({
      api_agent: shop.opening_rules.agent,
      store_params: {
        unit: 'year',
        duration: 3,
        product_id: 108,
        open_store_path: '',
        open_store_status_path: '',
      },
    })
  },

  'POST /auth/tenant/get-website-domain': () =>
    ok({ website_domain: deployment.environments.prod.storeSite }),

  /** The stores that a terminal can serve. */
  'POST /auth/tenant/get-stores': ({ shop, body }) => {
    const wrong = record({ tenant_id: id })(body)
    if (wrong) return malformed(wrong)
    const [company] = companiesOf(shop, [Number(body.tenant_id)])
    // An unknown company gives an empty list, not a refusal.
    return ok({ stores: company ? printingStores(company) : [] })
  },

  /** The stores that can still be opened for printing. */
  'POST /auth/tenant/get-erp-stores': ({ shop, body }) => {
    const wrong = record({ user_id: id })(body)
    if (wrong) return malformed(wrong)
    // Compared as text, so 501 and "501" find the same holder. An unknown user owns nothing and
    // gets an empty list.
    const holder = shop.phones.find(({ user_id }) => String(user_id) === String(body.user_id))
    const erp_tenants = companiesOf(shop, holder?.owns ?? []).map((company) => ({
      ...summaryOf(company),
      stores: company.stores
        .filter(({ platform_id }) => platform_id === null)
        .map(({ store_id, store_name }) => ({ tenant_store_id: store_id, store_name })),
    }))
    return ok({ erp_tenants })
  },

  'POST /auth/auto-auth/resolve-qvd-ids': ({ shop, body }) => {
    const wrong = record({ tenant_id: count, store_id: count })(body)
    if (wrong) return malformed(wrong)
    return ok(platformIds(shop, Number(body.tenant_id), Number(body.store_id)))
  },
}

/**
 * total_stores counts every store, loginable_stores only those that print: a company with five
 * stores, two of them printing, gives 5 and 2, and lists the two.
 */
function summaryOf(company: Company) {
  const { tenant_id, fullname, domain } = company
  const stores = printingStores(company)
  const total_stores = company.stores.length
  return { tenant_id, fullname, domain, total_stores, loginable_stores: stores.length, stores }
}
