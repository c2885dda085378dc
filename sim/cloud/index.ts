import { control } from './control'
import { exchange } from './exchange'
import { type Fault, Faults } from './faults'
import { Happenings } from './happenings'
import { writeLog } from './log'
import { type FrameEntry, OrderServer } from './order-server'
import { type SampleOrder, sampleOrder } from './sample-order'
import type { Frame, Shop } from './shop'
import { ShopFile } from './shop-file'
import { openPort, type RequestEntry } from './web-server'

export type { Fault, Frame, FrameEntry, RequestEntry, SampleOrder, Shop }

export interface CloudOptions {
  /** 0, the default, lets the system choose */
  port?: number
  /** file that gets one line of JSON for each request, frame and event */
  log?: string
  /** a file that keeps the shop and can be edited, or what differs from the usual shop */
  store?: string | Partial<Shop>
}

export interface Cloud {
  port: number
  /** base address of all its services; the order server is at `/ws` */
  url: string
  /** the shop as it is now; a change made here counts at once */
  readonly store: Shop
  readonly requests: readonly RequestEntry[]
  readonly frames: readonly FrameEntry[]
  /** device ids of the terminals whose link is up */
  readonly linked: string[]
  readonly faults: ReadonlyMap<string, Fault>
  /** sends a frame; a terminal that is away gets it when it is back */
  push(device: string, frame: Frame): void
  /** sends an order with files to fetch from here, and gives its frame */
  pushOrder(device: string, order?: SampleOrder): Frame
  /** breaks the link of one terminal, or of all */
  cutLink(device?: string): void
  /** makes an address fail; a path ending in "*" means all that begin so; no fault heals it */
  answer(path: string, fault?: Fault): void
  /** the next call of the address that no earlier wait was given */
  awaitRequest(path: string, where?: (entry: RequestEntry) => boolean): Promise<RequestEntry>
  /** the next frame of the type from a terminal that no earlier wait was given */
  awaitFrame(type: string, where?: (entry: FrameEntry) => boolean): Promise<FrameEntry>
  stop(): Promise<void>
}

/** Starts the business API, the order server, the release platform and the file host on one port. */
export async function startCloud({ port = 0, log, store }: CloudOptions = {}): Promise<Cloud> {
  const file = typeof store === 'string' ? new ShopFile(store) : new ShopFile(undefined, store)
  const faults = new Faults()
  const requests = new Happenings<RequestEntry>()
  const frames = new Happenings<FrameEntry>()
  const writeLine = writeLog(log)
  // An answer still on its way when the cloud stops must not touch files that may be gone by then.
  let stopped = false
  const write = (entry: object) => {
    if (!stopped) writeLine(entry)
  }
  const note = (text: string) => write({ note: text })

  const shop = () => {
    file.refresh(note)
    return file.shop
  }
  const changed = () => {
    if (!stopped) file.save()
  }
  const seen = (entry: FrameEntry) => {
    write(entry)
    if (entry.from === 'terminal') frames.add(entry)
    else frames.all.push(entry)
  }
  const orderServer = new OrderServer({ shop, changed, seen, note })

  const server = await openPort(
    port,
    exchange({
      faults,
      shop,
      changed,
      write,
      seen: (entry) => requests.add(entry),
      operate: (entry) => control(cloud, entry),
      link: (request, socket, head) => orderServer.accept(request, socket, head),
    }),
  )

  const cloud: Cloud = {
    port: server.port,
    url: `http://127.0.0.1:${server.port}`,
    get store() {
      return file.shop
    },
    requests: requests.all,
    frames: frames.all,
    get linked() {
      return orderServer.linked
    },
    faults: faults.active,
    push: (device, frame) => orderServer.push(device, frame),
    pushOrder(device, order) {
      const frame = sampleOrder(shop(), device, cloud.url, order)
      orderServer.push(device, frame)
      return frame
    },
    cutLink: (device) => orderServer.cut(device),
    answer: (path, fault) => faults.set(path, fault),
    awaitRequest: (path, where = () => true) =>
      requests.next(`${path} was called`, (entry) => entry.path === path && where(entry)),
    awaitFrame: (type, where = () => true) =>
      frames.next(`a frame ${type} came`, (entry) => entry.frame.type === type && where(entry)),
    async stop() {
      stopped = true
      orderServer.close()
      await server.close()
      requests.close()
      frames.close()
    },
  }

  return cloud
}
