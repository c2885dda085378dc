import { loggedOut, type Reply } from '../replies'
import type { Shop } from '../shop'
import type { RequestEntry } from '../web-server'
import { auth } from './auth'
import { files } from './files'
import { order } from './order'
import { print } from './print'
import { release } from './release'
import { site } from './site'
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

const addresses: Addresses = { ...auth, ...user, ...print, ...order, ...release, ...site, ...files }
const families = Object.keys(addresses).filter((key) => key.endsWith('*'))

/** Nothing when the cloud has no such address. */
export function answer(call: Call): Reply | Promise<Reply> | undefined {
  const address = `${call.method} ${call.path}`
  const family = families.find((key) => address.startsWith(key.slice(0, -1)))
  const key = Object.hasOwn(addresses, address) ? address : family
  if (!key) return
  // Signing in and renewing a token must work whatever old token comes along.
  const known = call.shop.sessions.some(({ token }) => token === call.token)
  if (call.token && !known && !call.path.startsWith('/auth/')) return loggedOut()
  return addresses[key]?.(call)
}
