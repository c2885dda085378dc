/*
 * Lets a person steer the running cloud over HTTP. A table keyed by method and path holds the
 * actions, which turn loose input into calls on the cloud or changes to its shop. `control` claims
 * the page at `/` and what lies under `/_control/`, and returns undefined for other paths. `obey`
 * runs the action and turns its result into a 200 and what it throws into a 400, so actions report
 * bad input simply by throwing.
 */
import type { Cloud } from './contract'
import type { Fault } from './faults'
import { oneOf, record, text } from './forms'
import type { Hours, OrderAction } from './link/notices'
import { operatorPage } from './operator/page'
import { dataOf } from './orders/kept-orders'
import type { SampleOrder } from './orders/samples'
import type { ReleaseOffer } from './releases'
import { html, json, type Reply } from './replies'
import { typedFields } from './request-body'
import type { Frame } from './shop'
import { unbind } from './terminals'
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
    sms: cloud.store.sms_codes.slice(-5),
    phones: cloud.store.phones.map(({ phone, who }) => ({ phone, who })),
    faults: Object.fromEntries(cloud.faults),
    printers: [...cloud.store.printers, ...cloud.store.photo_printers].map(({ name }) => name),
    release: cloud.store.release,
    orders: cloud.store.orders.slice(-10).map(({ message, ...order }) => ({
      ...order,
      printer: dataOf(message).target_printer,
    })),
    notes: cloud.notes.slice(-10),
    requests: cloud.requests.slice(-15).map(({ headers: _, ...shown }) => shown),
    frames: cloud.frames.slice(-15).map(({ frame, ...entry }) => {
      // A frame of up to 2000 characters of JSON is shown as the object it is; a longer one
      // becomes text, cut there and ended with an ellipsis.
      const text = JSON.stringify(frame)
      return { ...entry, frame: text.length > 2000 ? `${text.slice(0, 2000)}…` : frame }
    }),
  }),

  /** `delivery` is a fault of its files' addresses; `times` sends so many orders */
  'POST /_control/order': (cloud, { device, delivery, times = 1, ...order }) => ({
    orders: devices(cloud, device).flatMap((one) =>
      Array.from({ length: Number(times) }, () => {
        // Runs for each terminal and each repetition, so two terminals and `times` 3 make six
        // orders, each with an id of its own.
        const { order_id, order_sn } = cloud.pushOrder(one, order as SampleOrder)
        const files = `/files/${encodeURIComponent(order_id)}/*`
        // The fault can only be set after the order is sent, since its path contains the order's
        // id. The star covers all files of that order.
        if (delivery) cloud.answer(files, delivery as Fault)
        return { order_id, order_sn }
      }),
    ),
  }),

  'POST /_control/change': (cloud, { order_id, action, reason }) => {
    cloud.changeOrder(order_id as string, action as OrderAction, reason as string | undefined)
    return { order_id, action }
  },

  'POST /_control/shop': (cloud, { device, is_open = true, reason }) => {
    const told = devices(cloud, device)
    // Only the value true opens the shop, and it is the default; anything else closes it.
    for (const one of told) cloud.openShop(one, is_open === true, reason as string | undefined)
    return { devices: told }
  },

  'POST /_control/hours': (cloud, { device, mode = 2, start = '09:00', end = '18:00', reason }) => {
    // The defaults are filled in before the check, so what is left out passes. A wrong value
    // throws before any terminal is told.
    const wrong = record({ mode: oneOf(1, 2, 3), start: text, end: text })({ mode, start, end })
    if (wrong) throw new Error(wrong)
    const hours = { business_hours_mode: mode, business_hours: { start, end } } as Hours
    const told = devices(cloud, device)
    for (const one of told) cloud.setHours(one, hours, reason as string | undefined)
    return { devices: told }
  },

  /** so that the next start is a first one */
  'POST /_control/release-terminal': ({ store, linked }, { device }) => {
    const known = store.terminals.map(({ device_unique_id }) => device_unique_id)
    // Without a device this takes all terminals, including those that are away, unlike `devices`.
    // The set keeps one that is both known and linked from being released twice, and with none at
    // all the list is just empty.
    const released = device === undefined ? [...new Set([...known, ...linked])] : [String(device)]
    for (const one of released) unbind(store, one)
    return { released }
  },

  'POST /_control/opening': ({ store }, { takes, password }) => {
    const rules = store.opening_rules
    // Comparing with undefined lets 0 and an empty text count as values. A call with neither field
    // changes nothing and shows the rules as they are.
    if (takes !== undefined) rules.takes = Number(takes)
    if (password !== undefined) rules.password = String(password)
    return rules
  },

  'POST /_control/push': (cloud, { device, frame }) => {
    // The cast checks nothing at run time, so the type is tested here; `?.` covers a frame that
    // was left out.
    if (typeof (frame as Frame | undefined)?.type !== 'string') {
      throw new Error('"frame" must be a JSON object with a "type"')
    }
    const reached = devices(cloud, device)
    for (const one of reached) cloud.push(one, frame as Frame)
    return { devices: reached }
  },

  'POST /_control/heartbeat': async (cloud, { device, patience }) => {
    const asked = devices(cloud, device)
    // All terminals are asked at once and awaited together, so the slowest sets the waiting time.
    // One that fails makes `alive` false.
    const answers = asked.map((one) => cloud.checkHeartbeat(one, patience as number | undefined))
    return { alive: (await Promise.all(answers)).every(Boolean) }
  },

  'POST /_control/cut': (cloud, { device, code, reason }) => {
    // Only links that are up can be cut, so there is no falling back to a known terminal as in
    // `devices`, and no error when none is linked.
    const cut = device === undefined ? cloud.linked : [String(device)]
    for (const one of cut)
      cloud.cutLink(one, code as number | undefined, reason as string | undefined)
    return { devices: cut }
  },

  'POST /_control/answer': (cloud, { path, ...fault }) => {
    // What remains beside `path` is the fault itself: path=/site/manual&status=500 gives { status:
    // 500 }.
    if (!path) throw new Error('"path" is missing: the address to break, such as /print/*')
    cloud.answer(String(path), fault as Fault)
    return { faults: Object.fromEntries(cloud.faults) }
  },

  'POST /_control/logout': (cloud) => {
    // With the list empty, no token leads to a session any more, so a lookup by token ends in
    // logged out.
    cloud.store.sessions = []
    return { tokens: 0 }
  },

  'POST /_control/release': (cloud, offer) => ({
    release: cloud.offerRelease(offer as ReleaseOffer),
  }),

  'POST /_control/withdraw-release': (cloud) => {
    cloud.store.release = null
    return { release: null }
  },
}

/** Answers the operator's own addresses, and no other. */
export function control(cloud: Cloud, call: RequestEntry): Promise<Reply> | undefined {
  if (call.path === '/' || call.path.startsWith('/_control/')) return obey(cloud, call)
}

async function obey(cloud: Cloud, { method, path, query, body }: RequestEntry) {
  if (path === '/') return html(operatorPage(cloud.links))
  const key = `${method} ${path}`
  const act = Object.hasOwn(controls, key) ? controls[key] : undefined
  if (!act) return json(404, { error: `unknown; there are: ${Object.keys(controls).join(', ')}` })
  try {
    // The body is spread last and wins over the query where both name a field. The `await` has to
    // stay inside the `try`, or the rejection of an async action would escape the catch.
    return json(200, await act(cloud, { ...typedFields(new URLSearchParams(query)), ...body }))
  } catch (error) {
    return json(400, { error: (error as Error).message })
  }
}

function devices({ linked, store }: Cloud, device: unknown) {
  // A named device is taken as it is, without a look at whether it is known.
  if (device !== undefined) return [String(device)]
  const known = store.terminals.map(({ device_unique_id }) => device_unique_id)
  // When no link is up, the last of the known terminals is meant, so that an order or notice can
  // wait for it.
  const meant = linked.length ? linked : known.slice(-1)
  if (!meant.length) throw new Error('no terminal has called yet: start one, or name a "device"')
  return meant
}
