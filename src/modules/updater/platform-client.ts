import http, { type ClientRequest, type IncomingMessage } from 'node:http'
import https from 'node:https'
import { answerText } from '../../shared/answer-text'
import { reasonOf } from '../../shared/api-exchange'

/** Gives a connection up, with this text, once it has carried nothing for so many milliseconds. */
export interface Patience {
  ms: number
  text: string
}

export interface PlatformRequest {
  /** JSON; a request that carries some is a POST */
  body?: string
  patience?: Patience
}

type Bytes = AsyncIterable<Buffer>

/** Asks the release platform. Any answer that comes whole counts, whatever its status says. */
export function askPlatform(
  address: string,
  request: PlatformRequest = {},
): Promise<{ status: number; text: string }> {
  return exchange(address, request, async ({ statusCode = 0 }, bytes) => ({
    status: statusCode,
    text: await answerText(bytes),
  }))
}

/**
 * One request over HTTP or HTTPS. `use` gets the answer as soon as it begins; what it leaves unread is
 * broken off. Fails with the reason as its text.
 */
export async function exchange<Result>(
  address: string,
  { body, patience }: PlatformRequest,
  use: (answer: IncomingMessage, bytes: Bytes) => Promise<Result>,
): Promise<Result> {
  const request = send(new URL(address), body)
  let answer: IncomingMessage | undefined
  const giveUp = () => (answer ?? request).destroy(new Error(patience?.text))
  const timer = patience && setTimeout(giveUp, patience.ms)
  try {
    answer = await answerTo(request)
    timer?.refresh()
    return await use(
      answer,
      noting(answer, () => timer?.refresh()),
    )
  } finally {
    clearTimeout(timer)
    request.destroy()
  }
}

function send(url: URL, body?: string) {
  const client = url.protocol === 'https:' ? https : http
  // The next request may be hours away: a kept connection would be a dead one by then.
  if (body === undefined) return client.get(url, { agent: false })
  const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) }
  return client.request(url, { method: 'POST', headers, agent: false }).end(body)
}

function answerTo(request: ClientRequest) {
  return new Promise<IncomingMessage>((resolve, reject) => {
    request.once('response', resolve)
    // Stays to the end: bytes beyond the announced length are an error after the whole answer.
    request.on('error', (error) => reject(new Error(reasonOf(error))))
  })
}

async function* noting(bytes: Bytes, arrived: () => void) {
  for await (const part of bytes) {
    arrived()
    yield part
  }
}
