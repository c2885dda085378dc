import type { ApiEnvelope } from '../../src/shared/records/cloud'
import { RequestError } from '../api/request-error'

/** The reply, when it says that it went well. One that says nothing is a refusal. */
export function accepted<Data>(reply: ApiEnvelope<Data>, otherwise: string): ApiEnvelope<Data> {
  if (reply.success || reply.code === 0 || reply.code === 200) return reply
  throw new RequestError(reply.message || otherwise)
}
