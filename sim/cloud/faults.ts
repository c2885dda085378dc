import { EventEmitter, once } from 'node:events'
import type { Transfer } from './deliver'
import { type Reply, refused, reply } from './replies'

/** How an address answers instead of doing its work. */
export interface Fault {
  status?: number
  /** an object is sent as JSON, a text as it is */
  body?: unknown
  /** sends the caller to another address, with status 302 unless another is given */
  redirect?: string
  /** milliseconds before the answer; alone, the usual answer follows */
  delay?: number
  /** no answer until the address is well again; the connection stays open */
  hang?: boolean
  /** JSON that breaks off */
  garbage?: boolean
  /** what goes wrong while the body travels */
  transfer?: Transfer
  /** milliseconds between the twenty pieces of a slow body; 250 without it */
  pace?: number
  /** how many calls it lasts; all without it */
  times?: number
}

export interface TakenFault extends Fault {
  /** waits until somebody makes the address well */
  healed(): Promise<unknown>
}

export class Faults {
  readonly active = new Map<string, Fault>()
  readonly #healings = new EventEmitter().setMaxListeners(0)

  /** A path ending in "*" stands for all that begin so. Without a fault the path is well again. */
  set(path: string, fault?: Fault) {
    if (fault && Object.keys(fault).some((key) => key !== 'times')) {
      this.active.set(path, { ...fault })
    } else {
      this.active.delete(path)
      this.#healings.emit(path)
    }
  }

  take(path: string): TakenFault | undefined {
    const family = [...this.active.keys()].find(
      (key) => key.endsWith('*') && path.startsWith(key.slice(0, -1)),
    )
    const key = this.active.has(path) ? path : family
    const fault = key === undefined ? undefined : this.active.get(key)
    if (key === undefined || !fault) return
    if (fault.times !== undefined) {
      fault.times -= 1
      if (fault.times <= 0) this.active.delete(key)
    }
    return { ...fault, healed: () => once(this.#healings, key) }
  }
}

/** The answer that a fault gives, or none when it only touches the way of the usual one. */
export function faultyReply({ status, body, garbage, redirect }: Fault): Reply | undefined {
  if (redirect !== undefined) {
    return { ...reply(status ?? 302, 'text/plain', ''), headers: { Location: redirect } }
  }
  if (garbage) return reply(status ?? 200, 'application/json', '{"success":true,"code":200,"da')
  if (typeof body === 'string') return reply(status ?? 200, 'text/plain; charset=utf-8', body)
  if (body !== undefined) return reply(status ?? 200, 'application/json', JSON.stringify(body))
  if (status !== undefined) return refused('服务暂时不可用', { status, code: status })
}
