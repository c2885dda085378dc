import type { Fault } from './faults'
import type { Hours, OrderAction } from './link/notices'
import type { FrameEntry } from './link/order-server'
import type { SampleOrder } from './orders/samples'
import type { ReleaseOffer } from './releases'
import type { Frame, Manifest, Shop } from './shop'
import type { RequestEntry } from './web-server'

export interface CloudOptions {
  /** 0, the default, lets the system choose */
  port?: number
  /** file that gets one line of JSON for each request, frame and event */
  log?: string
  /** a file that keeps the shop and can be edited, or what differs from the usual shop */
  store?: string | Partial<Shop>
  /** milliseconds after which an order that a linked terminal has not confirmed is sent again; never without it */
  repeatOrdersEvery?: number
  /** other pages that its own one leads to, by name */
  links?: Record<string, string>
}

export interface SentOrder {
  order_id: number | string
  order_sn: string
  /** one frame a print group */
  frames: Frame[]
}

export interface Cloud {
  port: number
  /** base address of all its services; the order server is at `/ws` */
  url: string
  /** the shop as it is now; a change made here counts at once */
  readonly store: Shop
  readonly requests: readonly RequestEntry[]
  readonly frames: readonly FrameEntry[]
  /** what it refused of the terminals, and why; a test can demand that there is nothing */
  readonly notes: readonly string[]
  /** device ids of the terminals whose link is up */
  readonly linked: string[]
  readonly faults: ReadonlyMap<string, Fault>
  readonly links: Readonly<Record<string, string>>
  /** sends a frame; a terminal that is away gets orders and notices when it is back */
  push(device: string, frame: Frame): void
  /** sends an order with files to fetch from here */
  pushOrder(device: string, order?: SampleOrder): SentOrder
  /** what the back office does with an order that was sent; the terminal is told */
  changeOrder(orderId: number | string, action: OrderAction, reason?: string): void
  /** opens or closes a terminal's shop for orders; the terminal is told */
  openShop(device: string, isOpen: boolean, reason?: string): void
  /** sets when a terminal's shop takes orders; the terminal is told */
  setHours(device: string, hours: Hours, reason?: string): void
  /** the last question before the link is closed, as it is when no answer comes in time */
  checkHeartbeat(device: string, patience?: number): Promise<boolean>
  /** breaks the link of one terminal, or of all; with a close code it says farewell */
  cutLink(device?: string, code?: number, reason?: string): void
  /** offers a release, whose package waits under `/uploads` */
  offerRelease(offer?: ReleaseOffer): Manifest
  /** makes an address fail; a path ending in "*" means all that begin so; no fault heals it */
  answer(path: string, fault?: Fault): void
  /** the next call of the address that no earlier wait was given */
  awaitRequest(path: string, where?: (entry: RequestEntry) => boolean): Promise<RequestEntry>
  /** the next frame of the type from a terminal that no earlier wait was given */
  awaitFrame(type: string, where?: (entry: FrameEntry) => boolean): Promise<FrameEntry>
  stop(): Promise<void>
}
