import { answerText } from './answer-text'

/** A reply that came whole, whatever it says. */
export interface CloudReply {
  status: number
  statusText: string
  isJson: boolean
  text: string
}

export type Exchange =
  | { success: true; reply: CloudReply }
  /** `status` is there when the reply began; `error` is the reason below the transport's own text */
  | { success: false; error: string; status?: number; timedOut?: boolean }

export const TIMEOUT_TEXT = '请求超时，请稍后重试'

type CloudRequest = Omit<RequestInit, 'redirect'> & { timeout: number }

/**
 * Every request to the business API goes through here. The time limit counts for connecting, the reply
 * and its body. Redirects are not followed: the page they lead to would answer in the API's place.
 */
export async function exchange(address: string, request: CloudRequest): Promise<Exchange> {
  const { timeout, signal, ...options } = request
  const patience = new AbortController()
  const timer = setTimeout(() => patience.abort(), timeout)
  const signals = signal ? [patience.signal, signal] : [patience.signal]
  let status: number | undefined
  try {
    const response = await fetch(address, {
      method: 'POST',
      ...options,
      redirect: 'manual',
      signal: AbortSignal.any(signals),
    })
    status = response.status
    const text = await answerText(response.body)
    const isJson = response.headers.get('Content-Type')?.includes('application/json') ?? false
    return { success: true, reply: { status, statusText: response.statusText, isJson, text } }
  } catch (error) {
    if (patience.signal.aborted)
      return { success: false, error: TIMEOUT_TEXT, status, timedOut: true }
    return { success: false, error: reasonOf(error), status }
  } finally {
    clearTimeout(timer)
  }
}

/** `fetch` itself says "fetch failed"; why stands in the error below it, or in the first of several. */
export function reasonOf(error: unknown): string {
  const { cause, errors, message } = error as Error & { errors?: unknown[] }
  if (cause) return reasonOf(cause)
  return errors?.length ? reasonOf(errors[0]) : message || String(error)
}
