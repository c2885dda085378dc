/*
 * Carries each HTTP request and each upgrade to its answer. `respond` holds the steps both share:
 * it reports the entry, applies the fault set for its path, runs the usual work only when the
 * fault gives no reply of its own, and logs the outcome. `serve` and `upgrade` differ in what they
 * offer as the usual answer and in how they write the result out. Preflights and the operator's
 * addresses branch off before `respond`, so they use up no fault and leave no entry.
 */
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { answer } from './addresses'
import { deliver } from './deliver'
import { type Faults, faultyReply } from './faults'
import type { WriteLog } from './log'
import { type Reply, refused, reply } from './replies'
import { readBody } from './request-body'
import type { Shop } from './shop'
import { type RequestEntry, requestEntry } from './web-server'

interface Surroundings {
  faults: Faults
  shop: () => Shop
  changed: () => void
  seen: (entry: RequestEntry) => void
  write: WriteLog
  note: (text: string) => void
  /** answers the operator's own addresses, which are neither logged nor broken */
  operate: (entry: RequestEntry) => Reply | Promise<Reply> | undefined
  link: (request: IncomingMessage, socket: Socket, head: Buffer) => void
}

/** The way of a call from its arrival to its answer, with the faults that an operator set. */
export function exchange(around: Surroundings) {
  async function respond(entry: RequestEntry, usual: () => Reply | Promise<Reply>) {
    // Comes before the fault, so that a wait for this call is met even while its answer hangs. The
    // same object gets its status further down.
    around.seen(entry)
    const { headers: _, ...shown } = entry
    const fault = around.faults.take(entry.path)
    // Logged before the wait, since the answer may never follow. Once healed, the taken copy still
    // applies: a hang with status 503 then answers 503.
    if (fault?.hang) {
      around.write({ ...shown, fault })
      await fault.healed()
    }
    if (fault?.delay) await wait(fault.delay, undefined, { ref: false })
    // `usual` stays uncalled when the fault gives a reply, so a call that is made to fail changes
    // nothing in the shop. A fault of only `delay` or `transfer` falls through to it.
    const given = (fault && faultyReply(fault)) ?? (await usual())
    entry.status = given.status
    if (given.note) around.note(`refused ${entry.method} ${entry.path}: ${given.note}`)
    around.write({ ...shown, fault, status: given.status, reply: readable(given) })
    return { given, fault }
  }

  async function work(entry: RequestEntry) {
    try {
      const token = entry.headers.authorization?.replace(/^Bearer /, '')
      const given = answer({ ...entry, token, shop: around.shop() })
      // The `await` keeps a rejected answer inside this `try`; without it the 500 below would be
      // skipped and `changed` would run before the work was done.
      if (given) return await given
      const address = `${entry.method} ${entry.path}`
      around.note(`no such address: ${address}; see sim/cloud/README.md to add it`)
      return refused(`模拟云端没有这个地址: ${address}`, { status: 404, code: 404 })
    } catch (error) {
      around.note(`${entry.path} failed: ${(error as Error).stack}`)
      return refused('模拟云端出错', { status: 500, code: 500 })
    } finally {
      around.changed()
    }
  }

  return {
    async serve(request: IncomingMessage, response: ServerResponse) {
      if (request.method === 'OPTIONS') {
        response.writeHead(204, openToEveryPage(request)).end()
        return
      }
      // A body that cannot be read becomes a value, so the call is still recorded and open to
      // faults before it is answered with 400.
      const body = await readBody(request).catch((error: Error) => error)
      const entry = requestEntry(request, body instanceof Error ? {} : body)
      const operated = await around.operate(entry)
      if (operated) {
        around.changed()
        return deliver(response, operated)
      }
      const { given, fault } = await respond(entry, () =>
        body instanceof Error ? refused(body.message, { status: 400 }) : work(entry),
      )
      const headers = { ...openToEveryPage(request), ...given.headers }
      await deliver(response, { ...given, headers }, fault)
    },

    async upgrade(request: IncomingMessage, socket: Socket, head: Buffer) {
      // An `error` event without a listener would be thrown and end the process.
      socket.on('error', () => {})
      const entry = requestEntry(request, {})
      const { given } = await respond(entry, () =>
        reply(entry.path.endsWith('/ws') ? 101 : 404, 'text/plain', ''),
      )
      // Here 101 is only a sign to hand the raw socket over; a fault with another status keeps the
      // link from being made.
      if (given.status === 101) return around.link(request, socket, head)
      const headers = Object.entries({ ...given.headers, Connection: 'close' })
      const lines = headers.map(([name, value]) => `${name}: ${value}\r\n`).join('')
      socket.end(`HTTP/1.1 ${given.status} ${http.STATUS_CODES[given.status]}\r\n${lines}\r\n`)
    },
  }
}

/** The terminal's page calls from a file or from another host. */
const openToEveryPage = ({ headers }: IncomingMessage) => ({
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, POST',
  'Access-Control-Allow-Headers': headers['access-control-request-headers'] ?? '*',
  'Access-Control-Allow-Private-Network': 'true',
})

/**
 * Text that claims to be JSON but does not parse, like the body of a `garbage` fault, is logged as
 * it stands.
 */
function readable({ type, body }: Reply) {
  if (typeof body !== 'string') return `${body.length} bytes`
  if (!type.startsWith('application/json')) return undefined
  try {
    return JSON.parse(body)
  } catch {
    return body
  }
}
