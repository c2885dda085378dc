/*
 * Resets a forgotten password in steps: find the stores of a phone, send a code, trade the code
 * for a phone_token, and trade that token for a new password. The token kept in shop.phone_tokens
 * ties the last two steps together, as it remembers which phone was verified. The stores told in
 * the first step supply the store_id for the last.
 */
import { randomUUID } from 'node:crypto'
import { record, text } from '../forms'
import { malformed, ok, refused } from '../replies'
import type { Shop } from '../shop'
import { storeInfo } from '../shop-queries'
import { accountsOf } from '../sign-in'
import { codeRefusal, sendCode } from '../sms-codes'
import type { Addresses } from '.'

/** A new password for whoever holds the phone of an account. */
export const passwordReset: Addresses = {
  'POST /auth/password-reset/query-reset-targets': ({ shop, body }) => {
    const wrong = record({ phone: text })(body)
    if (wrong) return malformed(wrong)
    // A tenant_id that is missing, 0 or not a number lets the stores of every company through.
    const stores = accountsOf(shop, body.phone)
      .map(({ store_id }) => storeInfo(shop, store_id))
      .filter(({ tenant_id }) => !Number(body.tenant_id) || tenant_id === Number(body.tenant_id))
    const targets = [...new Set(stores.map(({ tenant_id }) => tenant_id))].map((tenant_id) => {
      const own = stores.filter((store) => store.tenant_id === tenant_id)
      return {
        tenant_id,
        tenant_name: own[0]?.company_name,
        stores: own.map(({ store_id, store_name }) => ({ id: store_id, name: store_name })),
      }
    })
    // Only a single store can be preselected; with none or several, auto_select stays undefined.
    const [only] = stores.length === 1 ? stores : []
    const auto_select = only && {
      tenant_id: only.tenant_id,
      tenant_name: only.company_name,
      store_id: only.store_id,
      store_name: only.store_name,
    }
    return ok({ targets, auto_select })
  },

  'POST /auth/password-reset/send-sms-code': ({ shop, body }) =>
    accountsOf(shop, body.phone).length
      ? sendCode(shop, body, 'reset')
      : refused('该手机号未绑定账号'),

  'POST /auth/password-reset/verify-sms-code': ({ shop, body }) => {
    const wrong = record({ phone: text, code: text })(body)
    if (wrong) return malformed(wrong)
    const refusal = codeRefusal(shop, body.phone, body.code)
    if (refusal) return refusal
    const phone_token = randomUUID()
    // Keeps the last 19 tokens and adds the new one, so at most 20 are valid and the oldest drops
    // out first.
    shop.phone_tokens = [
      ...shop.phone_tokens.slice(-19),
      { token: phone_token, phone: String(body.phone) },
    ]
    return ok({ phone_token })
  },

  'POST /auth/password-reset/reset-password-by-phone': ({ shop, body }) => {
    const wrong = record({ new_password: text, confirm_password: text })(body)
    if (wrong) return malformed(wrong)
    const proof = shop.phone_tokens.find(({ token }) => token === body.phone_token)
    // Good for one password, which may come again when its answer was lost.
    const isUsed = proof?.password !== undefined && proof.password !== body.new_password
    if (!proof || isUsed) return refused('验证已失效，请重新验证手机号')
    // Differing passwords are refused before anything is stored, so the same token still works for
    // another try.
    if (body.new_password !== body.confirm_password) return refused('两次输入的密码不一致')
    // The phone comes from the token, not from the call, so only accounts of the verified phone
    // can be reached.
    const account = meant(shop, proof.phone, Number(body.store_id))
    if (!account) return refused('请选择要重置密码的门店')
    // The copy on the proof is what later marks the token as used for any other password.
    account.password = proof.password = String(body.new_password)
    return ok()
  },
}

/**
 * Without a store the first account of the phone is taken; a store where the phone has no account
 * gives undefined, and the caller refuses.
 */
function meant(shop: Shop, phone: string, storeId: number) {
  const known = accountsOf(shop, phone)
  return storeId ? known.find(({ store_id }) => store_id === storeId) : known[0]
}
