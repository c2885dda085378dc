import type { CloudReply } from './api-exchange'
import type { ApiEnvelope } from './records/cloud'

/** The API has three names for the text of a failure; the first that holds one counts. */
type TextName = 'message' | 'error' | 'msg'

export function failureText(
  answer: unknown,
  names: TextName[] = ['message', 'error', 'msg'],
): string | undefined {
  const texts = (answer ?? {}) as Partial<Record<TextName, unknown>>
  return names.map((name) => texts[name]).find((text) => typeof text === 'string' && text !== '') as
    | string
    | undefined
}

/** A reply whose status tells of a failure. */
export class StatusError extends Error {
  readonly status: number

  constructor(reply: CloudReply) {
    super(describeFailedStatus(reply))
    this.status = reply.status
  }
}

function describeFailedStatus({ status, statusText, isJson, text }: CloudReply): string {
  return (isJson ? failureText(parse(text)) : text) || `HTTP Error: ${status} - ${statusText}`
}

/** The answer of a successful reply; fails when the business API says that the call did not succeed. */
export function readAnswer({ isJson, text }: CloudReply): unknown {
  if (!isJson) return text
  const answer = parse(text)
  if (answer === undefined) throw damaged(text)
  checkEnvelope(answer)
  return answer
}

/** The same for callers that need an envelope: a page of a network's login is no answer. */
export function readEnvelope<Data>({ text }: CloudReply): ApiEnvelope<Data> {
  const envelope = parseEnvelope<Data>(text)
  if (!envelope) throw damaged(text)
  checkEnvelope(envelope)
  return envelope
}

/** The reply body of the API; undefined when the text is no whole JSON object. */
export function parseEnvelope<Data>(text: string): ApiEnvelope<Data> | undefined {
  const value = parse(text)
  return typeof value === 'object' && value && !Array.isArray(value) ? value : undefined
}

function checkEnvelope(answer: unknown) {
  if (typeof answer !== 'object' || answer === null) return
  const { success, code } = answer as { success?: unknown; code?: unknown }
  if (success === false) throw new Error(failureText(answer) ?? '操作失败')
  if (code !== undefined && code !== 200)
    throw new Error(failureText(answer) ?? `请求失败(${code})`)
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Without quoting the reply, which can hold a token. */
const damaged = (text: string) =>
  new Error(`The cloud's reply of ${text.length} characters is no answer`)
