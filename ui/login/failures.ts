import { RequestError } from '../api/request-error'
import { reasonOf } from '../feedback'

export { errorCodeOf as extractErrorCode } from '../api/request-error'

/** What the cloud says about a refusal, else the failure's own text, else the given one. */
export function extractErrorMessage(error: unknown, fallback: string): string {
  const body = error instanceof RequestError ? error.data : undefined
  const inside = body?.data as { message?: unknown } | null | undefined
  return String(inside?.message || body?.message || reasonOf(error, fallback))
}
