import fs from 'node:fs'
import { order as orderAddresses } from '../../../sim/cloud/addresses/order'
import { linkFrames, type Received } from '../../../sim/cloud/link/link-frames'
import { Mailbox } from '../../../sim/cloud/link/mailbox'
import { actOnOrder, type OrderAction } from '../../../sim/cloud/link/notices'
import { groupsOf, undelivered } from '../../../sim/cloud/orders/kept-orders'
import { ok, type Reply } from '../../../sim/cloud/replies'
import { type Frame, freshShop, type Order } from '../../../sim/cloud/shop'
import { isOrder, isOrderNotice } from '../../modules/order/order-frames'
import type { TestSocket } from '../../modules/print-queue/road/test-order-server'
import type { Exchange } from '../../shared/api-exchange'
import type { OrderData } from '../../shared/records/order-data'
import { delay } from '../../shared/time-limit'

export const DEVICE = 'device'
const LATENCY_MS = 20

/** How an order server may differ from the simulated one. */
export interface Manner {
  /** what was told over the link is not told again */
  tellsOnce?: boolean
  /** tells at each answer all that it ever said, as it said it */
  forgetsNothing?: boolean
  /** the answers to one question about missed messages */
  answers?: (messages: Frame[]) => Frame[][]
  says?: (frame: Frame) => Frame
  /** the time in an order is that of its sending, each time anew */
  datesOrders?: true
  /** an order that is sent again comes as it came first, also after a reprint */
  repeatsFirst?: true
  /** at times its files do not come though the link is up, and days pass */
  hasLongDays?: true
  /** its terminals print again what has failed */
  retriesFailed?: true
  /** at times the network asks for a login, and sends that page in place of each file */
  asksForLogin?: true
}

const LOGIN_PAGE = 'Please log in'
/** No printer could read it. */
export const isLoginPage = (text: string) => text.startsWith(LOGIN_PAGE)

/** The simulated cloud's order server and its outbox address, reached without a network. It outlives every program. */
export class TestCloud {
  readonly shop = freshShop()
  isLinkThere = true
  isApiThere = true
  isLoginAsked = false
  private readonly mailbox = new Mailbox(DEVICE)
  private link: TestSocket | undefined
  /** when it last told a notice that it will not tell again */
  toldLastAt = 0
  /** hears of each order that is sent at another time than it was first */
  onSentAgain = (_order: Frame, _timestamp: string) => {}
  /** hears of each order that the terminal gives up */
  onGivenUp = (_orderId: unknown) => {}

  private readonly said: Frame[] = []
  /** over this link */
  private readonly told = new Set<Frame>()
  /** orders of which it has said something since its last answer that it will not repeat */
  private readonly saidOnce = new Set<unknown>()

  constructor(
    readonly random: () => number,
    readonly manner: Manner = {},
  ) {}

  async answer(socket: TestSocket) {
    await delay(100)
    if (socket.readyState) return
    if (!this.isLinkThere) {
      socket.emit('error', new Error('connect ECONNREFUSED'))
      return socket.close(1006)
    }
    socket.readyState = 1
    this.link = socket
    socket.emit('open')
  }

  async hear(socket: TestSocket, frame: Frame) {
    await delay(LATENCY_MS)
    if (socket !== this.link || this.isCrossed(frame)) return
    const { shop, mailbox } = this
    const received: Received = { frame, device: DEVICE, shop, mailbox }
    for (const reply of linkFrames[frame.type]?.answer(received) ?? []) {
      for (const told of this.inItsManner(reply, frame)) {
        socket.tell(told)
        if (Array.isArray(told.messages)) this.noteLast(told.messages)
      }
    }
  }

  /**
   * A receipt or report that was on its way when the order was pushed anew: only the server can tell the two apart. The
   * same holds for what was printed, which is told without waiting for what was missed: it is no receipt.
   */
  private isCrossed({ order_id, status, timestamp }: Record<string, unknown>) {
    const isOld = ({ sent_at, items }: Order) =>
      Date.parse(sent_at) > Number(timestamp) ||
      (status === 'completed' && items.some((item) => item.status === 'sent'))
    return status !== undefined && groupsOf(this.shop, order_id).some(isOld)
  }

  private inItsManner(reply: Frame, { type }: Frame): Frame[] {
    const { answers = (list) => [list], forgetsNothing } = this.manner
    if (type === 'trigger_offline_push')
      return forgetsNothing && isOrderNotice(reply) ? [] : [this.say(reply)]
    if (!Array.isArray(reply.messages)) return [reply]
    this.saidOnce.clear()
    const orders = reply.messages.filter((frame) => !isOrderNotice(frame))
    const messages = forgetsNothing ? [...this.said, ...orders] : reply.messages
    const said = messages.map((message) => this.say(message))
    return answers(said).map((list) => ({ ...reply, messages: list }))
  }

  private say(frame: Frame) {
    this.told.add(frame)
    const { says, datesOrders } = this.manner
    if (!datesOrders || !isOrder(frame)) return says?.(frame) ?? frame
    const timestamp = new Date().toISOString()
    this.onSentAgain(frame, timestamp)
    return { ...frame, timestamp }
  }

  private noteLast(frames: Frame[]) {
    if (frames.some(isOrderNotice)) this.toldLastAt = Date.now()
  }

  push(frame: Frame) {
    if (isOrderNotice(frame)) this.said.push(frame)
    const isTold = this.manner.tellsOnce && this.link !== undefined && isOrderNotice(frame)
    const isKept = !isTold && this.mailbox.keep(this.shop, frame, this.link !== undefined)
    if (!isKept) this.noteLast([frame])
    if (isTold) this.saidOnce.add(frame.order_id)
    if (this.link) this.link.tell(this.say(frame))
  }

  act(orderId: number, action: OrderAction) {
    if (action === 'again') this.withOtherFiles(orderId)
    for (const frame of actOnOrder(this.shop, orderId, action).frames) {
      // Of a reprint that was never told, it would forget itself.
      const isFirst = this.manner.repeatsFirst && action === 'again' && this.told.has(frame)
      this.push(isFirst ? asItCameFirst(frame) : frame)
      if (isFirst) this.toldLastAt = Date.now()
    }
  }

  /** What was cancelled comes anew with other files of the same names. */
  private withOtherFiles(orderId: number) {
    for (const group of groupsOf(this.shop, orderId)) {
      if (group.closed !== 'cancelled') continue
      const order = group.message.order_data as OrderData
      const files = order.files?.map((file) => ({ ...file, url: `${file.url}/anew` }))
      group.message = { ...group.message, order_data: { ...order, files } }
    }
  }

  /** What it says of the order next would be taken for the copy that never comes. */
  wouldMislead(orderId: number) {
    return !this.isLinked && this.saidOnce.has(orderId)
  }

  get isLinked() {
    return this.link !== undefined
  }

  get unconfirmed() {
    return undelivered(this.shop, DEVICE)
  }

  repeatOrders() {
    for (const { message } of this.unconfirmed) this.push(message)
  }

  cut() {
    this.isLinkThere = false
    this.endLink()
  }

  endLink() {
    this.link?.close(1006)
    this.link = undefined
    this.told.clear()
  }

  async exchange(address: string, { body, signal }: RequestInit): Promise<Exchange> {
    if (signal?.aborted) return { success: false, error: 'This operation was aborted' }
    const timestamp = Date.now()
    await delay(100 + this.random() * 1000)
    if (!this.isApiThere) return { success: false, error: 'connect ECONNREFUSED' }
    const path = `POST ${address.slice(address.indexOf('/order/order'))}`
    const request = JSON.parse(String(body))
    const isCrossed = this.isCrossed({ ...request, timestamp })
    const answer = (!isCrossed && orderAddresses[path]) || (() => ok())
    const { status, body: text } = answer({ shop: this.shop, body: request } as never) as Reply
    for (const { order_id } of request.orders ?? []) this.onGivenUp(order_id)
    // The answer can be lost.
    if (this.random() < 0.1) return { success: false, error: 'read ECONNRESET' }
    const reply = { status, statusText: '', isJson: true, text: String(text) }
    return { success: true, reply }
  }

  /** Each file says where it is from. */
  async fetchFile(address: string, target: string) {
    await delay(100 + this.random() * 3000)
    if (!this.isApiThere) throw new Error('connect ECONNREFUSED')
    fs.writeFileSync(target, this.isLoginAsked ? `${LOGIN_PAGE} (${Date.now()})` : address)
    return target
  }
}

const asItCameFirst = ({ order_data, ...frame }: Frame): Frame => ({
  ...frame,
  type: 'new_print_order',
  order_data: { ...(order_data as OrderData), is_reprint: false },
})
