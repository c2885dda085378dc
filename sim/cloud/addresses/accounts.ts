/*
 * Answers lookups of accounts by typed name or phone, the SMS login, and the change of a username.
 * Lookups and logins start from accountsOf; companiesOf then turns the accounts found into
 * companies with their stores, while the SMS login checks the code and has chosenAccount settle on
 * one account before signIn. The two username calls start from ownAccount instead, which goes
 * through the session of the call's token, and they change the account in shop.accounts in place.
 */
import { count, oneOf, record, text } from '../forms'
import { loggedOut, malformed, ok, refused } from '../replies'
import type { Account, Shop } from '../shop'
import { storeInfo } from '../shop-queries'
import { accountsOf, chosenAccount, notFound, refusedFor, signIn } from '../sign-in'
import { codeRefusal, makeCaptcha, sendCode } from '../sms-codes'
import type { Addresses, Call } from '.'

/** Login by SMS, what the login page asks while somebody types, and the account's name. */
export const accounts: Addresses = {
  'POST /auth/auto-auth/check-account': ({ shop, body }) => {
    const wrong = record({ username: text, type: oneOf('account', 'sms'), tenant_id: count })(body)
    if (wrong) return malformed(wrong)
    const known = accountsOf(shop, body.username)
    if (!known.length) return notFound()
    const isHere = companiesOf(shop, known).some(({ tenant_id }) => tenant_id === body.tenant_id)
    // A tenant_id of 0 skips the company check, so a known account is enough. With 9 sent and
    // accounts only in company 7, the answer is the refusal.
    return isHere || !body.tenant_id
      ? ok()
      : refusedFor('account_not_found_in_store', '该账号不属于本设备所属商家')
  },

  /** all that the account or the phone may log in to, of every company */
  'POST /auth/auto-auth/get-phone-stores': ({ shop, body }) => {
    // Folds the two possible fields into one, so a single rule checks whichever was sent; username
    // goes first when both are there.
    const wrong = record({ who: text })({ who: body.username ?? body.phone })
    if (wrong) return malformed(wrong)
    return ok({ companies: companiesOf(shop, accountsOf(shop, body.username ?? body.phone)) })
  },

  'POST /auth/auto-auth/get-captcha': ({ shop }) => ok(makeCaptcha(shop)),

  'POST /auth/auto-auth/send-sms': ({ shop, body }) => {
    const wrong = record({ scene: text })(body)
    if (wrong) return malformed(wrong)
    // Only the login scene needs an existing account; for other scenes the phone is not looked up
    // here.
    if (body.scene === 'login' && !accountsOf(shop, body.phone).length) return notFound()
    return sendCode(shop, body, String(body.scene))
  },

  'POST /auth/auto-auth/login-by-sms': ({ shop, body }) => {
    const wrong = record({ phone: text, sms_code: text })(body)
    if (wrong) return malformed(wrong)
    const known = accountsOf(shop, body.phone)
    if (!known.length) return notFound()
    const refusal = codeRefusal(shop, body.phone, body.sms_code)
    if (refusal) return refusal
    const account = chosenAccount(shop, known, body)
    // chosenAccount gives either an account or a finished reply, and only the account has a
    // username.
    return 'username' in account ? signIn(shop, account, body) : account
  },

  'POST /auth/auto-auth/change-username': (call) => {
    const { shop, body } = call
    const account = ownAccount(call)
    if (!account) return loggedOut()
    const name = String(body.new_username)
    if (!/^\w{4,20}$/.test(name)) return malformed('new_username must be 4 to 20 letters or digits')
    // The caller's own account may match, so sending the present name again is accepted.
    if (accountsOf(shop, name).some((other) => other !== account))
      return refused('该账号已被使用，请换一个')
    // Sessions refer to their account by username. They must be renamed while the account still
    // has the old name; after the assignment below, the old sessions would no longer match and
    // ownAccount would not find the account.
    for (const session of shop.sessions) {
      if (session.username === account.username) session.username = name
    }
    Object.assign(account, { username: name, is_init: 0 })
    return ok({ username: name })
  },

  'POST /auth/auto-auth/skip-username-change': (call) => {
    const account = ownAccount(call)
    if (!account) return loggedOut()
    account.is_init = 0
    return ok()
  },
}

/** The account that is logged in, when the call names it. */
function ownAccount({ shop, token, body }: Call) {
  // Without a session the username compared is undefined, so no account is found. A missing
  // user_id becomes NaN, which equals no id.
  const session = shop.sessions.find((known) => known.token === token)
  return shop.accounts.find(({ id, username }) => {
    return username === session?.username && id === Number(body.user_id)
  })
}

function companiesOf(shop: Shop, known: Account[]) {
  const stores = known.map(({ store_id }) => storeInfo(shop, store_id))
  // One entry for each company, in order of first appearance: stores of companies 7, 9, 7 give
  // company 7 with two stores, then company 9 with one.
  return [...new Set(stores.map(({ tenant_id }) => tenant_id))].map((tenant_id) => {
    const own = stores.filter((store) => store.tenant_id === tenant_id)
    return {
      tenant_id,
      company_name: own[0]?.company_name,
      stores: own.map(({ store_id, store_name }) => ({ store_id, store_name })),
    }
  })
}
