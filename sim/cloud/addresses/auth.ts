/*
 * Handles password login, token renewal and logout. Login narrows the accounts of a username to
 * one before it compares the password, and signIn then answers; logout drops the session that
 * holds the call's token.
 */
import { ok } from '../replies'
import { accountsOf, chosenAccount, newToken, notFound, refusedFor, signIn } from '../sign-in'
import type { Addresses } from '.'

export const auth: Addresses = {
  'POST /auth/auto-auth/refresh': ({ shop }) => ok({ access_token: newToken(shop, null) }),

  'POST /auth/auto-auth/login': ({ shop, body }) => {
    const known = accountsOf(shop, body.username)
    if (!known.length) return notFound()
    const account = chosenAccount(shop, known, body)
    // Anything without a username is already a reply, such as a refusal, and goes out unchanged.
    if (!('username' in account)) return account
    if (account.password === body.password) return signIn(shop, account, body)
    return known.length > 1
      ? refusedFor('wrong_password_multi_store', '所选门店的账号与密码不匹配，请核对后重试')
      : refusedFor('wrong_password', '密码错误')
  },

  'POST /auth/auto-auth/logout': ({ shop, token }) => {
    shop.sessions = shop.sessions.filter((session) => session.token !== token)
    return ok()
  },
}
