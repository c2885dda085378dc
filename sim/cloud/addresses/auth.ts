import { randomUUID } from 'node:crypto'
import { ok, refused } from '../replies'
import type { Shop } from '../shop'
import { profileOf, storeInfo } from '../shop-queries'
import { bind, takeSwitches, terminalOf } from '../terminals'
import type { Addresses } from '.'

export const auth: Addresses = {
  'POST /auth/auto-auth/refresh': ({ shop }) => ok({ access_token: newToken(shop, null) }),

  'POST /auth/auto-auth/login': ({ shop, body }) => {
    const account = shop.accounts.find(({ username }) => username === body.username)
    if (!account) return refused('账号不存在', { data: { error_code: 'account_not_found' } })
    if (account.password !== body.password) {
      return refused('密码错误', { data: { error_code: 'wrong_password' } })
    }

    const device = String(body.device_unique_id ?? '')
    const store = storeInfo(shop, account.store_id)
    const bound = terminalOf(shop, device)
    if (device && !bound && !body.confirm_register) {
      return ok({ need_register_device: true, username: account.username, ...store })
    }
    if (bound && bound.store_id !== account.store_id && !body.force_bind) {
      const old = storeInfo(shop, bound.store_id)
      return ok({
        need_swap_bind: true,
        username: account.username,
        registered_store_id: old.store_id,
        registered_store_name: old.store_name,
        registered_company_name: old.company_name,
        ...store,
      })
    }

    const terminal = device ? bind(shop, device, account.store_id) : undefined
    const token = newToken(shop, account.username)
    return ok({
      token,
      access_token: token,
      user: profileOf(shop, account),
      terminal_id: terminal?.terminal_id,
      uninstall_token: randomUUID(),
      switch_config: terminal && takeSwitches(terminal, body),
      is_new_device: Boolean(device) && !bound,
      registered_store_name: store.store_name,
      is_init: 0,
    })
  },

  'POST /auth/auto-auth/logout': ({ shop, token }) => {
    shop.sessions = shop.sessions.filter((session) => session.token !== token)
    return ok()
  },
}

function newToken(shop: Shop, username: string | null) {
  const token = randomUUID()
  shop.sessions = [...shop.sessions.slice(-49), { token, username }]
  return token
}
