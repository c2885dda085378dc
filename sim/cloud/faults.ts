import { type Reply, refused, reply } from './replies'

/** How an address answers instead of doing its work. */
export interface Fault {
  status?: number
  /** an object is sent as JSON, a text as it is */
  body?: unknown
  /** milliseconds before the answer; alone, the usual answer follows */
  delay?: number
  /** no answer at all; the connection stays open */
  hang?: boolean
  /** JSON that breaks off */
  garbage?: boolean
  /** how many calls it lasts; all without it */
  times?: number
}

export class Faults {
  readonly active = new Map<string, Fault>()

  /** A path ending in "*" stands for all that begin so. Without a fault the path is well again. */
  set(path: string, fault?: Fault) {
    if (fault && Object.keys(fault).some((key) => key !== 'times')) {
      this.active.set(path, { ...fault })
    } else this.active.delete(path)
  }

  take(path: string): Fault | undefined {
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
    return fault
  }
}

/** The answer that a fault gives, or none when it only delays the usual one. */
export function faultyReply({ status, body, garbage }: Fault): Reply | undefined {
  if (garbage) return reply(status ?? 200, 'application/json', '{"success":true,"code":200,"da')
  if (typeof body === 'string') return reply(status ?? 200, 'text/plain; charset=utf-8', body)
  if (body !== undefined) return reply(status ?? 200, 'application/json', JSON.stringify(body))
  if (status !== undefined) return refused('服务暂时不可用', { status, code: status })
}
