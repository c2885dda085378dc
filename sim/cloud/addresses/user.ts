/*
 * Tells who is logged in: the token leads to a session and its username to an account, and a gap
 * anywhere means logged out.
 */
import { loggedOut, ok } from '../replies'
import { profileOf } from '../shop-queries'
import type { Addresses } from '.'

export const user: Addresses = {
  'POST /user/user/get-user-info': ({ shop, token }) => {
    const session = shop.sessions.find((known) => known.token === token)
    const account = shop.accounts.find(({ username }) => username === session?.username)
    return account ? ok(profileOf(shop, account)) : loggedOut()
  },
}
