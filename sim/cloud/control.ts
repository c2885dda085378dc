import type { Cloud } from '.'
import type { Fault } from './faults'
import { operatorPage } from './operator-page'
import { html, json, type Reply } from './replies'
import { typedFields } from './request-body'
import type { SampleOrder } from './sample-order'
import type { Frame } from './shop'
import type { RequestEntry } from './web-server'

type Input = Record<string, unknown>

/**
 * What a person does to the cloud, from the operator page or a shell. The input comes as query, form
 * or JSON. Without `device` the terminals that are linked are meant.
 */
const controls: Record<string, (cloud: Cloud, input: Input) => unknown> = {
  'GET /_control/status': (cloud) => ({
    linked: cloud.linked,
    terminals: cloud.store.terminals,
    accounts: cloud.store.accounts.map(({ username, password }) => ({ username, password })),
    faults: Object.fromEntries(cloud.faults),
    requests: cloud.requests.slice(-15).map(({ headers: _, ...shown }) => shown),
    frames: cloud.frames.slice(-15),
  }),

  'POST /_control/order': (cloud, { device, ...order }) => ({
    orders: devices(cloud, device).map((one) => cloud.pushOrder(one, order as SampleOrder)),
  }),

  'POST /_control/push': (cloud, { device, frame }) => {
    if (typeof (frame as Frame | undefined)?.type !== 'string') {
      throw new Error('"frame" must be a JSON object with a "type"')
    }
    const reached = devices(cloud, device)
    for (const one of reached) cloud.push(one, frame as Frame)
    return { devices: reached }
  },

  'POST /_control/cut': (cloud, { device }) => {
    const cut = device === undefined ? cloud.linked : [String(device)]
    for (const one of cut) cloud.cutLink(one)
    return { devices: cut }
  },

  'POST /_control/answer': (cloud, { path, ...fault }) => {
    if (!path) throw new Error('"path" is missing: the address to break, such as /print/*')
    cloud.answer(String(path), fault as Fault)
    return { faults: Object.fromEntries(cloud.faults) }
  },
}

/** Answers the operator's own addresses, and no other. */
export function control(cloud: Cloud, call: RequestEntry): Reply | undefined {
  const { method, path, query, body } = call
  if (path === '/') return html(operatorPage)
  if (!path.startsWith('/_control/')) return
  const key = `${method} ${path}`
  const act = Object.hasOwn(controls, key) ? controls[key] : undefined
  if (!act) return json(404, { error: `unknown; there are: ${Object.keys(controls).join(', ')}` })
  try {
    return json(200, act(cloud, { ...typedFields(new URLSearchParams(query)), ...body }))
  } catch (error) {
    return json(400, { error: (error as Error).message })
  }
}

function devices({ linked, store }: Cloud, device: unknown) {
  if (device !== undefined) return [String(device)]
  const known = store.terminals.map(({ device_unique_id }) => device_unique_id)
  const meant = linked.length ? linked : known.slice(-1)
  if (!meant.length) throw new Error('no terminal has called yet: start one, or name a "device"')
  return meant
}
