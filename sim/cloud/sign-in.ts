import { randomUUID } from 'node:crypto'
import { ok, type Reply, refused } from './replies'
import type { Account, Shop } from './shop'
import { profileOf, storeInfo } from './shop-queries'
import { bind, takeSwitches, terminalOf } from './terminals'

type Body = Record<string, unknown>

export const refusedFor = (error_code: string, message: string, more: object = {}) =>
  refused(message, { data: { error_code, ...more } })

/** The accounts that a name or a phone stands for; a phone can have several. */
export const accountsOf = (shop: Shop, who: unknown) =>
  shop.accounts.filter(({ username, mobile }) => username === who || mobile === who)

export const notFound = () => refusedFor('account_not_found', '账号不存在')

export function newToken(shop: Shop, username: string | null) {
  const token = randomUUID()
  shop.sessions = [...shop.sessions.slice(-49), { token, username }]
  return token
}

/** Of the accounts that somebody has, the one for the company and the store that the login names. */
export function chosenAccount(shop: Shop, known: Account[], body: Body): Account | Reply {
  const registered_store_name = storeOf(shop, body)?.store_name ?? ''
  const inCompany = known.filter(
    ({ store_id }) =>
      !Number(body.tenant_id) || storeInfo(shop, store_id).tenant_id === Number(body.tenant_id),
  )
  const [account] = inCompany.filter(
    ({ store_id }) => !Number(body.store_id) || store_id === Number(body.store_id),
  )
  if (account) return account
  return inCompany.length
    ? refusedFor('store_mismatch', '该账号不属于所选门店', { registered_store_name })
    : refusedFor('tenant_mismatch', '该账号不属于本设备所属商家', { registered_store_name })
}

/** The terminal's store, when it has one. */
function storeOf(shop: Shop, { device_unique_id }: Body) {
  const terminal = terminalOf(shop, String(device_unique_id ?? ''))
  return terminal && storeInfo(shop, terminal.store_id)
}

/**
 * Logs in somebody who has proved who they are. A new device is asked about first, and so is one that
 * belongs to another store.
 */
export function signIn(shop: Shop, account: Account, body: Body): Reply {
  const { username, mobile: phone } = account
  const who = body.phone ? { phone } : { username }
  const device = String(body.device_unique_id ?? '')
  const store = storeInfo(shop, account.store_id)
  const bound = terminalOf(shop, device)
  if (device && !bound && !body.confirm_register) {
    return ok({ need_register_device: true, ...who, ...store })
  }
  if (bound && bound.store_id !== account.store_id && !body.force_bind) {
    const old = storeInfo(shop, bound.store_id)
    return ok({
      need_swap_bind: true,
      ...who,
      registered_store_id: old.store_id,
      registered_store_name: old.store_name,
      registered_company_name: old.company_name,
      ...store,
    })
  }

  const terminal = device ? bind(shop, device, account.store_id) : undefined
  const token = newToken(shop, username)
  const user = profileOf(shop, account)
  return ok({
    token,
    access_token: token,
    user,
    terminal_id: terminal?.terminal_id,
    uninstall_token: randomUUID(),
    switch_config: terminal && takeSwitches(terminal, body),
    is_new_device: Boolean(device) && !bound,
    registered_store_name: store.store_name,
    is_init: user.is_init,
  })
}
