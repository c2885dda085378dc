import { EventEmitter } from 'node:events'
import { delay } from '../../../shared/time-limit'
import { cloudTime } from './test-clock'
import type { Ledger, OwedOrder } from './test-ledger'

const HOUR = 60 * 60 * 1000

type Frame = Record<string, unknown>

/** One end of a link that never leaves the test; the other end is the order server. */
export class TestSocket extends EventEmitter {
  static readonly CONNECTING = 0
  static readonly OPEN = 1
  static readonly CLOSED = 3
  /** who answers the calls of the program that runs */
  static server: TestOrderServer

  readyState: number = TestSocket.CONNECTING

  constructor() {
    super()
    void TestSocket.server.answer(this)
  }

  send(text: string) {
    TestSocket.server.hear(this, JSON.parse(text))
  }

  tell(frame: Frame) {
    if (this.readyState === TestSocket.OPEN) this.emit('message', JSON.stringify(frame))
  }

  close(code = 1000) {
    if (this.readyState === TestSocket.CLOSED) return
    this.readyState = TestSocket.CLOSED
    setTimeout(() => this.emit('close', code, ''))
  }

  terminate() {
    this.close(1006)
  }
}

/** Sends each order until all its items are confirmed, and now and then once more. */
export class TestOrderServer {
  private link: TestSocket | undefined
  isThere = true
  /** what it tells once more with the missed messages */
  private notices: Frame[] = []

  constructor(
    private readonly ledger: Ledger,
    private readonly random: () => number,
    /** the program that calls has ended */
    private readonly isOver: () => boolean,
  ) {}

  async answer(socket: TestSocket) {
    await delay(100 + this.random() * 1000)
    if (socket.readyState !== TestSocket.CONNECTING) return
    if (!this.isThere) {
      socket.emit('error', new Error('connect ECONNREFUSED'))
      return socket.close(1006)
    }
    socket.readyState = TestSocket.OPEN
    this.link = socket
    socket.emit('open')
  }

  /** What is under way is lost. */
  goAway() {
    this.isThere = false
    this.link?.close(1006)
  }

  hear(socket: TestSocket, { type, order_item_id }: Frame) {
    if (this.isOver() || !this.isThere) return
    if (type === 'register_electron_client') socket.tell({ type: 'registration_success' })
    if (type === 'heartbeat_ping') socket.tell({ type: 'heartbeat_response' })
    if (type === 'trigger_offline_push') this.push()
    if (type === 'request_offline_messages') {
      const orders = this.unconfirmed().map(({ frame }) => frame)
      const messages = [...orders, ...this.notices.splice(0)]
      socket.tell({ type: 'offline_messages_response', messages })
    }
    if (type === 'update_order_item_status') this.ledger.confirm(String(order_item_id))
  }

  push() {
    const again = [...this.ledger.orders.values()].filter(
      ({ isConfirmed, givenUp, orderedAt }) =>
        isConfirmed && givenUp === 'no' && Date.now() - orderedAt < HOUR && this.random() < 0.03,
    )
    for (const { frame } of [...this.unconfirmed(), ...again]) this.link?.tell(frame)
  }

  /** Tells whether the notice has arrived; it comes once more, with a time of its own. */
  withdraw({ orderId }: OwedOrder, type: 'cancel_print_order' | 'complete_print_order') {
    const notice = (later = 0) => ({ type, order_id: orderId, timestamp: cloudTime(later) })
    this.notices.push(notice(1))
    if (this.link?.readyState !== TestSocket.OPEN || this.isOver()) return false
    this.link.tell(notice())
    return true
  }

  private unconfirmed() {
    const orders = [...this.ledger.orders.values()]
    return orders.filter((order) => !order.isConfirmed && order.givenUp === 'no')
  }
}
