import type { ApiEnvelope } from '../../src/shared/records/cloud'
import { keptText } from '../browser-storage'
import { t } from '../i18n'
import { API_CONFIG } from './config'
import { endLoginOf } from './forced-logout'
import { RequestError } from './request-error'

const { BASE_URL, DEV_API_PREFIX, HEADERS, TIMEOUT, AUTH } = API_CONFIG

export interface RequestOptions {
  method?: string
  body?: string
  headers?: Record<string, string>
}

type Body = Record<string, unknown> & ApiEnvelope<unknown>

/** One request of the business API: its whole reply, or a `RequestError`. */
export async function apiRequest<Data = unknown>(
  path: string,
  options: RequestOptions = {},
): Promise<ApiEnvelope<Data>> {
  const token = keptText(AUTH.TOKEN_KEY)
  const timer = new AbortController()
  try {
    const response = await limited(
      timer,
      fetch(addressOf(path), {
        ...options,
        headers: {
          ...HEADERS,
          ...(token && { [AUTH.TOKEN_HEADER]: AUTH.TOKEN_PREFIX + token }),
          ...options.headers,
        },
        signal: timer.signal,
      }),
    )
    // A reply can fall silent in its middle, too.
    const read = limited(timer, response.text()).then(parse)
    const body = response.ok ? await read : await read.catch((): Body => ({}))
    const refusal = response.ok ? refusalIn(body) : errorIn(body, response.status)
    if (!refusal) return body as ApiEnvelope<Data>
    if (refusal.isLoggedOut) endLoginOf(token, path)
    throw new RequestError(refusal.message, response.status, body)
  } catch (error) {
    if (error instanceof RequestError) throw error
    // An agent's address carries its token.
    console.error(`[API] ${path.split('?')[0]}:`, error)
    throw new RequestError(
      t(error instanceof Error ? 'common.networkError' : 'common.unknownError'),
    )
  }
}

/** Without a body the request carries none. */
export const apiPost = <Data = unknown>(path: string, body?: object) =>
  apiRequest<Data>(path, { method: 'POST', ...(body && { body: JSON.stringify(body) }) })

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

const errorIn = ({ message, error }: Body, status: number) => ({
  message: String(message || error || `HTTP ${status}`),
  isLoggedOut: status === 401,
})

/** A code that is missing or empty says nothing, and only the number 200 says yes. */
function refusalIn({ success, code, message, msg }: Body) {
  if (success !== false && (!code || code === 200)) return undefined
  return {
    message: String(message || msg || t('common.requestFailed')),
    isLoggedOut: String(code) === '401',
  }
}
