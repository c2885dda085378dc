import { app } from 'electron'
import { SHARED_API_CONFIG } from '../../shared/api-config'
import { exchange } from '../../shared/api-exchange'
import type { CloudCreation, CloudRequests } from '../../shared/bridge/requests'
import { mayConnect } from '../../shared/content-security-policy'
import { getPageDeployment } from '../../shared/deployment'
import { DEV_SERVER, isSameOrigin } from '../screen/own-address'

/** What the business API makes. Its other addresses are the page's own affair. */
const CREATING = [
  '/auth/tenant/open-store',
  '/auth/tenant/register-com-user',
  '/print/printer/create',
  '/print/printer/create-guest',
  '/print/photo-print/create-photo-printer',
]

/** An agent opens stores at an address that the cloud names, outside of these. */
const BUSINESS_API = /^\/(auth|order|print|user)\//

type Outcome = Awaited<ReturnType<CloudRequests['create-in-cloud']>>

/** Sends what creates something, once. Never fails, and says nothing of a failed one but its reason. */
export async function createInCloud({ address, body, token }: CloudCreation): Promise<Outcome> {
  if (!isCreation(address)) return { success: false, error: 'not an address that creates anything' }
  const { AUTH, HEADERS, TIMEOUT } = SHARED_API_CONFIG
  const sent = await exchange(address, {
    headers: token ? { ...HEADERS, [AUTH.TOKEN_HEADER]: AUTH.TOKEN_PREFIX + token } : HEADERS,
    body,
    timeout: TIMEOUT,
  })
  if (!sent.success) return { success: false, error: sent.error }
  return { success: true, status: sent.reply.status, text: sent.reply.text }
}

/** The agent's address comes from the cloud: it may lead no further than the page could go itself. */
function isCreation(address: string): boolean {
  const deployment = getPageDeployment()
  const isDevelopment = !app.isPackaged && isSameOrigin(address, DEV_SERVER)
  if (!isDevelopment && !mayConnect(address, deployment)) return false
  const { prod, test } = deployment.environments
  const { href } = new URL(address)
  const api = [prod.api, test.api, new URL('/__api', DEV_SERVER).href].find((base) =>
    href.startsWith(`${base}/`),
  )
  const [path = ''] = api ? href.slice(api.length).split(/[?#]/) : []
  return !BUSINESS_API.test(path) || CREATING.includes(path)
}
