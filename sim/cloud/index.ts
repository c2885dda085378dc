/*
 * Joins the parts into one running cloud. A single shop file, set of faults and list of notes
 * serve both the HTTP exchange and the order server, while requests and frames are gathered in two
 * `Happenings` that tests can wait on. The port must be open before the `cloud` object is built,
 * because its address goes into orders and releases. From then on the object's methods change the
 * shop or push frames, and `stop` shuts the parts down in a fixed order.
 */
import type { Cloud, CloudOptions } from './contract'
import { control } from './control'
import { exchange } from './exchange'
import { type Fault, Faults } from './faults'
import { Happenings } from './happenings'
import { actOnOrder, type OrderAction, setHours } from './link/notices'
import { type FrameEntry, OrderServer } from './link/order-server'
import { writeLog } from './log'
import { orderFrames } from './orders/compose-order'
import { type SampleOrder, sampleOrder } from './orders/samples'
import { offerRelease, type ReleaseOffer } from './releases'
import type { Frame, Shop } from './shop'
import { ShopFile } from './shop-file'
import { openPort, type RequestEntry } from './web-server'

export type { Cloud, CloudOptions, SentOrder } from './contract'
export type { Fault, Frame, FrameEntry, OrderAction, ReleaseOffer, RequestEntry, SampleOrder, Shop }

/** Starts the business API, the order server, the release platform and the file host on one port. */
export async function startCloud(options: CloudOptions = {}): Promise<Cloud> {
  const { port = 0, log, store, repeatOrdersEvery, links = {} } = options
  const file = typeof store === 'string' ? new ShopFile(store) : new ShopFile(undefined, store)
  const faults = new Faults()
  const requests = new Happenings<RequestEntry>()
  const frames = new Happenings<FrameEntry>()
  const notes: string[] = []
  const writeLine = writeLog(log)
  // An answer still on its way when the cloud stops must not touch files that may be gone by then.
  let stopped = false
  // Every log line goes through here, so setting `stopped` silences them all at once.
  const write = (entry: object) => {
    if (!stopped) writeLine(entry)
  }
  const tell = (text: string) => write({ note: text })
  const note = (text: string) => {
    notes.push(text)
    tell(text)
  }

  // Ask for the shop anew at each use, so that the refresh comes first; `store` below reads it
  // without one.
  const shop = () => {
    file.refresh(note)
    return file.shop
  }
  const changed = () => {
    if (!stopped) file.save()
  }
  // Only the terminal's frames go through `add` and can answer a wait. The cloud's own are put
  // straight into `all`: they show up in the history but never satisfy `awaitFrame`.
  const seen = (entry: FrameEntry) => {
    write(entry)
    if (entry.from === 'terminal') frames.add(entry)
    else frames.all.push(entry)
  }
  const orderServer = new OrderServer({ shop, changed, faults, seen, note, log: tell })
  const repeating =
    repeatOrdersEvery && setInterval(() => orderServer.repeatOrders(), repeatOrdersEvery).unref()

  const server = await openPort(
    port,
    exchange({
      faults,
      shop,
      changed,
      write,
      note,
      seen: (entry) => requests.add(entry),
      // `cloud` is declared further down; that works because this runs only when a request comes
      // in.
      operate: (entry) => control(cloud, entry),
      link: (request, socket, head) => orderServer.accept(request, socket, head),
    }),
  )

  const cloud: Cloud = {
    port: server.port,
    url: `http://127.0.0.1:${server.port}`,
    // A getter, so that a reader gets the shop the file holds at that moment and not the one from
    // the start.
    get store() {
      return file.shop
    },
    requests: requests.all,
    frames: frames.all,
    notes,
    get linked() {
      return orderServer.linked
    },
    faults: faults.active,
    links,
    push: (device, frame) => orderServer.push(device, frame),
    pushOrder(device, order) {
      const sent = orderFrames(shop(), device, cloud.url, sampleOrder(order))
      for (const frame of sent) orderServer.push(device, frame)
      // An order may come as several frames, one for each printer, all under the same order id, so
      // the first speaks for all.
      const [first] = sent as [Frame & { order_id: number; order_data: { order_sn: string } }]
      return { order_id: first.order_id, order_sn: first.order_data.order_sn, frames: sent }
    },
    changeOrder(orderId, action, reason) {
      const { device, frames } = actOnOrder(shop(), orderId, action, reason)
      for (const frame of frames) orderServer.push(device, frame)
    },
    openShop: (device, isOpen, reason) =>
      cloud.setHours(device, { business_hours_mode: isOpen ? 1 : 3 }, reason),
    setHours: (device, ...change) => orderServer.push(device, setHours(shop(), device, ...change)),
    checkHeartbeat: (device, patience = 10_000) => orderServer.checkHeartbeat(device, patience),
    cutLink: (...how) => orderServer.cut(...how),
    offerRelease(offer = {}) {
      const manifest = offerRelease(shop(), cloud.url, offer)
      changed()
      return manifest
    },
    // Without a fault this heals the path, which also lets hanging calls go on.
    answer: (path, fault) => faults.set(path, fault),
    // The path must match exactly, and a call that came earlier and answered no wait yet counts
    // too.
    awaitRequest: (path, where = () => true) =>
      requests.next(`${path} was called`, (entry) => entry.path === path && where(entry)),
    awaitFrame: (type, where = () => true) =>
      frames.next(`a frame ${type} came`, (entry) => {
        const isWanted = entry.from === 'terminal' && entry.frame.type === type
        // `where` sees only frames of the wanted type, so it may rely on that type's fields.
        return isWanted && where(entry)
      }),
    async stop() {
      // Set first, so that answers still under way neither log nor save. The waits are rejected
      // last: what arrives while the servers close can still meet them.
      stopped = true
      // Without an interval `repeating` is not a timer, and clearing `undefined` does nothing.
      clearInterval(repeating || undefined)
      orderServer.close()
      await server.close()
      requests.close()
      frames.close()
    },
  }

  return cloud
}
