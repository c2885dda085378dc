import { parseEnvelope } from './api-answer'
import { SHARED_API_CONFIG } from './api-config'
import { exchange } from './api-exchange'
import type { ApiEnvelope } from './records/cloud'

export type CloudAnswer<Data = unknown> =
  /** a whole JSON object came, whatever it says and whatever the status is */
  | { success: true; status: number; body: ApiEnvelope<Data> }
  | { success: false; error: string; status?: number; timedOut?: boolean }

interface CallOptions {
  /** sent as the bearer token; without one the call goes out without */
  token?: string | null
  /** milliseconds for the whole call; 30 s unless the caller asks for less */
  timeout?: number
  signal?: AbortSignal
}

/** One POST to the business API; repeating it is up to the caller. */
export async function callCloud<Data = unknown>(
  path: string,
  body: unknown,
  { token, timeout, signal }: CallOptions = {},
): Promise<CloudAnswer<Data>> {
  const { AUTH, BASE_URL, HEADERS, TIMEOUT } = SHARED_API_CONFIG
  const result = await exchange(BASE_URL + path, {
    headers: token ? { ...HEADERS, [AUTH.TOKEN_HEADER]: AUTH.TOKEN_PREFIX + token } : HEADERS,
    body: JSON.stringify(body),
    timeout: timeout ?? TIMEOUT,
    signal,
  })
  if (!result.success) return result
  const { status, text } = result.reply
  const envelope = parseEnvelope<Data>(text)
  if (envelope) return { success: true, status, body: envelope }
  return { success: false, status, error: `HTTP ${status} without an answer of the API` }
}
