import { finishOpenings } from '../merchants/openings'
import { loggedOut, type Reply } from '../replies'
import type { Shop } from '../shop'
import type { RequestEntry } from '../web-server'
import { accounts } from './accounts'
import { auth } from './auth'
import { files } from './files'
import { merchants } from './merchants'
import { order } from './order'
import { passwordReset } from './password-reset'
import { print } from './print'
import { printers } from './printers'
import { pushLog } from './push-log'
import { release } from './release'
import { site } from './site'
import { storeOpening } from './store-opening'
import { terminalSettings } from './terminal-settings'
import { user } from './user'

export interface Call extends RequestEntry {
  /** the bearer token, when one was sent */
  token?: string
  shop: Shop
}

/**
 * One entry an address: method and path, and the function that answers. A path ending in "*" stands for
 * all that begin so.
 */
export type Addresses = Record<string, (call: Call) => Reply | Promise<Reply>>

const addresses: Addresses = {
  ...passwordReset,
  ...pushLog,
  ...auth,
  ...accounts,
  ...merchants,
  ...storeOpening,
  ...user,
  ...print,
  ...printers,
  ...terminalSettings,
  ...order,
  ...release,
  ...site,
  ...files,
}
const families = Object.keys(addresses).filter((key) => key.endsWith('*'))

/** Nothing when the cloud has no such address. */
export function answer(call: Call): Reply | Promise<Reply> | undefined {
  const address = `${call.method} ${call.path}`
  const family = families.find((key) => address.startsWith(key.slice(0, -1)))
  const key = Object.hasOwn(addresses, address) ? address : family
  if (!key) return
  finishOpenings(call.shop)
  // Signing in and renewing a token must work whatever old token comes along; the agent asks for its own.
  const known = call.shop.sessions.some(({ token }) => token === call.token)
  if (call.token && !known && !/^\/(auth|activity)\//.test(call.path)) return loggedOut()
  return addresses[key]?.(call)
}
