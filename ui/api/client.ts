import type { ApiEnvelope } from '../../src/shared/records/cloud'
import { bridge } from '../bridge'
import { keptText } from '../browser-storage'
import { t } from '../i18n'
import { API_CONFIG } from './config'
import { endLoginOf } from './forced-logout'
import { isLoginRefused, RequestError } from './request-error'

const { BASE_URL, DEV_API_PREFIX, HEADERS, TIMEOUT, AUTH } = API_CONFIG

export interface RequestOptions {
  method?: string
  body?: string
  headers?: Record<string, string>
  /** as if nobody were logged in */
  isAnonymous?: boolean
}

const ownToken = () => keptText(AUTH.TOKEN_KEY)

type Body = Record<string, unknown> & ApiEnvelope<unknown>

/** One request of the business API: its whole reply, or a `RequestError`. */
export const apiRequest = <Data = unknown>(
  path: string,
  { isAnonymous, ...options }: RequestOptions = {},
) =>
  replyTo<Data>(path, isAnonymous ? '' : ownToken(), (address, token, signal) =>
    fetch(address, {
      ...options,
      headers: {
        ...HEADERS,
        ...(token && { [AUTH.TOKEN_HEADER]: AUTH.TOKEN_PREFIX + token }),
        ...options.headers,
      },
      signal,
    }),
  )

/** Without a body the request carries none. */
export const apiPost = <Data = unknown>(path: string, body?: object) =>
  apiRequest<Data>(path, { method: 'POST', ...(body && { body: JSON.stringify(body) }) })

/**
 * For what makes something in the cloud. The browser sends a POST again by itself when the connection breaks
 * before the answer, and the cloud would make a second one: the main process sends it once.
 */
export const apiCreate = <Data = unknown>(path: string, body: object) =>
  replyTo<Data>(path, ownToken(), async (address, token) => {
    const creation = { address: new URL(address, location.href).href, body: JSON.stringify(body) }
    const sent = await bridge.createInCloud({ ...creation, ...(token && { token }) })
    if (!sent.success) throw new Error(sent.error)
    return new Response(sent.text, { status: sent.status })
  })

type Send = (address: string, token: string, signal: AbortSignal) => Promise<Response>

/** However a request travels, its reply means the same. */
async function replyTo<Data>(path: string, token: string, send: Send): Promise<ApiEnvelope<Data>> {
  const timer = new AbortController()
  try {
    const response = await limited(timer, send(addressOf(path), token, timer.signal))
    // A reply can fall silent in its middle, too.
    const read = limited(timer, response.text()).then(parse)
    const body = response.ok ? await read : await read.catch((): Body => ({}))
    const refusal = response.ok ? refusalIn(body) : errorIn(body, response.status)
    if (!refusal) return body as ApiEnvelope<Data>
    const failure = new RequestError(refusal, response.status, body)
    if (isLoginRefused(failure)) endLoginOf(token, path)
    throw failure
  } catch (error) {
    if (error instanceof RequestError) throw error
    // An agent's address carries its token.
    console.error(`[API] ${path.split('?')[0]}:`, error)
    throw new RequestError(
      t(error instanceof Error ? 'common.networkError' : 'common.unknownError'),
    )
  }
}

/** What is null says nothing, and would stop whoever shows it: it counts as absent, in lists and in records. */
const parse = (text: string): Body =>
  JSON.parse(text, (_name, value) =>
    Array.isArray(value) ? value.filter((entry) => entry !== undefined) : (value ?? undefined),
  ) ?? {}

const addressOf = (path: string) =>
  path.startsWith('http') ? path : (BASE_URL || DEV_API_PREFIX) + path

async function limited<Result>(timer: AbortController, work: Promise<Result>) {
  const late = setTimeout(() => timer.abort(new Error('no answer in time')), TIMEOUT)
  try {
    return await work
  } finally {
    clearTimeout(late)
  }
}

const errorIn = ({ message, error }: Body, status: number) =>
  String(message || error || `HTTP ${status}`)

/** Why the cloud refused. A code that is missing or empty says nothing, and only the number 200 says yes. */
function refusalIn({ success, code, message, msg }: Body) {
  if (success !== false && (!code || code === 200)) return undefined
  return String(message || msg || t('common.requestFailed'))
}
