import { delay } from '../../../shared/time-limit'
import type { OrderAbandon } from '../../order/order-abandon'
import type { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import type { MemoryDisk } from '../../test-tools/memory-disk'
import { pick } from '../../test-tools/random-numbers'
import type { UnifiedQueueManager } from '../../unified-queue-manager'
import { printerKey } from '../../windows-common-utils/caches'
import {
  clearJobs,
  hangSpooler,
  printElsewhere,
  removePrinter,
  strikeClock,
  strikeDisk,
  strikeSpooler,
} from './test-blows'
import { cloudTime, wind } from './test-clock'
import { COVER, keyOf, Ledger } from './test-ledger'
import { operate } from './test-operator'
import { TestOrderServer } from './test-order-server'
import type { CloudMood, World } from './test-pc'
import { HABITS, TestPrinter } from './test-printer'
import type { Pace } from './test-viewer'

export const MINUTE = 60_000

/** The program while it runs; a crash ends it in the middle of whatever it does. */
export interface Program {
  store: UnifiedQueueManager
  outbox: OrderAbandon
  handler: AutoPrintQueueHandlerV2
  /** nothing that it does reaches the world any more */
  isOver: () => boolean
}

/** A shop with its printers, its customers, its operator and the cloud. It outlives every program. */
export class TestShop {
  readonly ledger = new Ledger((part) =>
    Math.max(...this.printers.map((printer) => printer.standstillOf(part))),
  )
  readonly printers = ['Front Desk Laser', 'Photo Corner'].map(
    (name) => new TestPrinter(name, this.ledger),
  )
  isCloudThere = true
  cloudMood: CloudMood = 'answers'
  /** nothing goes wrong by itself */
  isCalm = false
  isMeddled = false
  /** every document that a printer got, in its order */
  readonly handOvers: { printer: string; order: string; at: number }[] = []
  private orderServer: TestOrderServer | undefined
  /** the program that prints PDF files */
  isViewerThere = true
  isSpoolerThere = true
  /** each time Windows gives it another process */
  spoolerStarts = 1
  /** the program that runs can write down what it sees */
  canNote = () => true
  /** … and waits for a decision about interrupted orders */
  isAsked = () => false

  constructor(
    readonly random: () => number,
    /** no two shops share an order */
    private orders: number,
    /** more goes wrong there: files, the PC's clock and disk, Windows' print service */
    readonly disk?: MemoryDisk,
  ) {}

  /** What one run of the program sees of it. */
  world(isOver: () => boolean): World {
    const { ledger } = this
    const shop = this
    return {
      random: () => (shop.isCalm ? 0.5 : shop.random()),
      get cloudMood() {
        return shop.cloudMood
      },
      get isCloudThere() {
        return shop.isCloudThere
      },
      get isViewerThere() {
        return shop.isViewerThere
      },
      get isSpoolerThere() {
        return shop.isSpoolerThere
      },
      get spoolerStarts() {
        return shop.spoolerStarts
      },
      isDamaged: (part) => [...ledger.orders.values()].some(({ damaged }) => damaged === part),
      printer: (name) => {
        const key = printerKey(name)
        return this.printers.find((each) => printerKey(each.name) === key) as TestPrinter
      },
      pagesOf: (part) => ledger.pagesOf(part),
      print: (printer, document, parts, pace) => {
        if (isOver()) return undefined
        const underWay = this.printers.flatMap(({ half }) => half)
        const twice = parts.find((part) => underWay.includes(part))
        if (twice) ledger.complain(twice, 'is printed while an earlier viewer still brings it')
        ledger.handOver(parts)
        if (printer.isOutOfSight) ledger.excuse(parts, 'nobody could list the jobs of its printer')
        const order = String(parts[0]).split('#')[0] as string
        this.handOvers.push({ printer: printer.name, order, at: performance.now() })
        return printer.take(document, parts, this.paceOf(pace))
      },
      cancel(printer, jobId) {
        if (isOver()) return
        if (printer.isForeign(jobId)) ledger.faults.push("somebody else's document is deleted")
        ledger.handBack(printer.cancel(jobId))
      },
      isAtWork: (pid) => this.printers.some((printer) => printer.isAtWork(pid)),
      endViewer: (pid) => {
        const printer = this.printers.find((each) => each.isAtWork(pid))
        if (!printer || isOver()) return false
        ledger.handBack(printer.endViewer(pid))
        return true
      },
      hearOfAbandoned(orders) {
        if (!isOver()) ledger.hearOfAbandoned(orders)
      },
      hearOfItem({ order_item_id, status }) {
        if (!isOver()) ledger.hearOfItem(String(order_item_id), status)
      },
    }
  }

  /** The order server, as one run of the program calls it. */
  answerCalls(isOver: () => boolean) {
    this.ledger.forgetWithdrawals()
    this.orderServer = new TestOrderServer(this.ledger, this.random, isOver)
    this.orderServer.isThere = this.isCloudThere
    return this.orderServer
  }

  /** From now on people and Windows do things to the printers behind the program's back. */
  beMeddled() {
    this.isMeddled = true
    for (const printer of this.printers) printer.habit = pick(this.random, HABITS)
  }

  /** Everybody does something now and then; there is an order for every pause, which is a minute. */
  open(program: Program, isOver = program.isOver, pause = MINUTE) {
    const often = async (pauses: number, act: () => unknown) => {
      while (!isOver()) {
        await delay(this.random() * 2 * pauses * pause)
        if (!isOver()) act()
      }
    }
    void often(1, () => this.order())
    void often(0.5, () => this.push())
    void often(5, () => this.withdraw(program, 'cancel_print_order'))
    void often(1, () => operate(this, program))
    void often(2, () => {
      for (const printer of this.printers) printer.isReady = this.random() < 0.8
    })
    void often(5, () => {
      this.setCloud(this.random() < 0.7)
      this.isViewerThere = this.random() < 0.8
    })
    if (this.isMeddled) this.strikePrinters(often)
    const { disk } = this
    if (!disk) return
    void often(15, () => this.withdraw(program, 'complete_print_order'))
    void often(10, () => program.handler?.retryAllFailedTasks())
    void often(10, () => strikeClock(this))
    void often(10, () => strikeSpooler(this))
    void often(10, () => strikeDisk(this, disk))
  }

  private strikePrinters(often: (pauses: number, act: () => unknown) => unknown) {
    const somewhere = (act: (shop: TestShop, printer: TestPrinter) => void) => () =>
      act(this, pick(this.random, this.printers))
    void often(15, somewhere(removePrinter))
    void often(10, somewhere(clearJobs))
    void often(5, somewhere(printElsewhere))
    void often(10, () => hangSpooler(this))
  }

  /** A driver may ask something first, and the print service may end just when a document has come. */
  protected paceOf({ takes, hangs }: Pace): Pace {
    if (!this.isMeddled) return { takes, hangs }
    if (this.random() < 0.02) setTimeout(() => strikeSpooler(this), takes + this.random() * 300)
    const wait = this.random() < 0.05 ? this.random() ** 2 * 5 * MINUTE : 0
    return { takes, hangs, wait }
  }

  /** Gives what nobody gets whole. */
  endViewers(): string[] {
    const half = this.printers.flatMap((printer) => printer.endViewers())
    this.ledger.handBack(half)
    return half
  }

  /** In the evening everything works again, and nothing may be left to do. */
  async close(program: Program) {
    const { ledger, printers } = this
    // A start that meets a slow disk takes its time.
    for (let second = 0; second < 60 && !program.handler; second++) await wind(1000)
    const { store, outbox, handler } = program
    const isAwaited = () =>
      [...ledger.orders.values()].some((order) => !order.isConfirmed && order.givenUp === 'no')
    const isBusy = () =>
      store.queue.length || outbox.getPendingCount() || printers.some((printer) => printer.isBusy)
    for (const printer of printers) printer.isReady = true
    this.setCloud(true)
    this.isSpoolerThere = true
    if (this.disk) this.disk.isFull = false
    handler.pauseQueue()
    for (let rush = 0; rush < 3; rush++) this.order()
    for (let minute = 0; minute < 60 && isAwaited(); minute++) {
      this.push()
      await wind(MINUTE)
    }
    // From here on the program has to get along by itself.
    handler.resumeQueue()
    await wind(this.random() * MINUTE)
    this.isViewerThere = true
    for (let minute = 0; minute < 60 && isBusy(); minute++) await wind(MINUTE)
    ledger.compare(program)
    ledger.comparePaper(store)
    for (const task of store.queue) ledger.complain(keyOf(task), `is still ${task.status}`)
  }

  /** The order server sends what is not confirmed yet. */
  push() {
    this.orderServer?.push()
  }

  private setCloud(isThere: boolean) {
    this.isCloudThere = isThere
    if (!isThere) this.orderServer?.goAway()
    else if (this.orderServer) this.orderServer.isThere = true
  }

  /** So many orders come at once, and their files are here. */
  async take(orders: number) {
    for (let count = 0; count < orders; count++) this.order()
    this.push()
    await wind(5000)
  }

  /** One for each printer. */
  order() {
    const order_id = ++this.orders
    for (const [index, { name }] of this.printers.entries()) {
      if (this.random() < 0.4) continue
      const group_id = index + 1
      const key = keyOf({ order_id, group_id })
      const count = 1 + Math.floor(this.random() * 3)
      const items = Array.from({ length: count }, (_, item) => `${key}#${item}`)
      const copies = this.disk ? 1 + Math.floor(this.random() * 3) : 1
      const pages = this.isMeddled && this.random() < 0.1 ? 100 : 6
      const damaged = this.disk && this.random() < 0.2 ? items[0] : undefined
      const files = items.map((order_item_id) => ({
        product_content: { print_settings: { copy_num: copies } },
        order_item_id,
        name: `${order_item_id}.pdf`,
        url: addressOf(order_item_id),
      }))
      const pickup_code_url = this.random() < 0.5 ? addressOf(`${key}#${COVER}`) : ''
      const order = { id: order_id, order_sn: `S${order_id}`, group_id, target_printer: name }
      const frame = {
        type: 'new_print_order',
        order_id,
        timestamp: cloudTime(),
        order_data: { ...order, files, pickup_code_url },
      }
      this.ledger.note(order_id, key, items, { frame, copies, pages, damaged })
    }
  }

  withdraw({ store }: Program, notice: 'cancel_print_order' | 'complete_print_order') {
    const orders = [...this.ledger.orders.values()]
    const order = orders.length && this.isCloudThere ? pick(this.random, orders) : undefined
    if (order?.givenUp !== 'no') return
    for (const part of orders) if (part.orderId === order.orderId) this.ledger.cancel(part)
    // While nobody can read the stored orders, the notice is refused until it is told again.
    const { isUnread: isHeld } = (store as unknown as { orders: { isUnread: boolean } }).orders
    if (this.orderServer?.withdraw(order, notice) && !isHeld) {
      this.ledger.hearOfWithdrawal(order.orderId)
    }
  }
}

/** The name of a part comes out of its file again when that is printed. */
const addressOf = (name: string) => `http://files.test/${encodeURIComponent(name)}`
