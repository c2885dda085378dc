import type { IncomingMessage } from 'node:http'

export type Fields = Record<string, unknown>

/** The fields of a request body: a JSON object, or a form as `curl -d` sends it. */
export async function readBody(request: IncomingMessage): Promise<Fields> {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  const text = Buffer.concat(chunks).toString('utf8').trim()
  if (!text) return {}
  const form = request.headers['content-type']?.startsWith('application/x-www-form-urlencoded')
  if (form && !text.startsWith('{')) return typedFields(new URLSearchParams(text))
  const body = JSON.parse(text)
  if (typeof body !== 'object' || body === null) throw new Error('the body is no JSON object')
  return body
}

const typed = /^(-?(0|[1-9]\d{0,8})|true|false|[[{].*)$/s

/** Numbers, switches and objects typed into a form or an address count as such. */
export const typedFields = (fields: URLSearchParams): Fields =>
  Object.fromEntries(
    [...fields].map(([name, text]) => [name, typed.test(text) ? JSON.parse(text) : text]),
  )
