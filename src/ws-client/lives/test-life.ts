/*
 * Plays a random sequence of events on a simulated cloud and a terminal, and returns the faults
 * found. Each step changes the cloud, the terminal, the disk or the network and notes in the
 * ledger what is then owed. When the network is up, settle waits for calm and compares the
 * terminal's queue with the ledger. At the end the network is mended and all that waits is
 * printed, so that nothing owed can stay hidden. The ledger has to learn of a deletion or reprint
 * before the other side acts on it, since callbacks from the cloud look up the parts there.
 */
import fs from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'
import { groupsOf } from '../../../sim/cloud/orders/kept-orders'
import type { Frame } from '../../../sim/cloud/shop'
import { getOrCreateDefaultDownloadDir } from '../../modules/auto-print/download-dir'
import { now, wind } from '../../modules/print-queue/road/test-clock'
import type { MemoryDisk } from '../../modules/test-tools/memory-disk'
import { pick } from '../../modules/test-tools/random-numbers'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { isLoginPage, type Manner, TestCloud } from './test-cloud'
import { Ledger, type OwedPart } from './test-order-ledger'
import { startTerminal, type TestTerminal } from './test-terminal'

const SECOND = 1000
const MINUTE = 60 * SECOND
const STEPS = 25

/** Some orders, and all that can be said about them, while the link, the disk and the program fail. */
export class Life {
  readonly ledger = new Ledger()
  private readonly cloud: TestCloud
  /**
   * Set by start and replaced at each restart, so steps must read it anew and not keep a terminal
   * of before.
   */
  private terminal!: TestTerminal

  constructor(
    private readonly random: () => number,
    private readonly disk: MemoryDisk,
    /** no two lives share an order */
    private orders: number,
    manner?: Manner,
    private readonly longestPrint = MINUTE,
  ) {
    this.cloud = new TestCloud(random, manner)
    const { hasLongDays, retriesFailed, asksForLogin, ...habits } = manner ?? {}
    // The three manners taken out above only add steps. Any other one, such as tellsOnce, makes a
    // server from which a withdrawn order may come back, and the ledger then lets that pass. The
    // presence of the key counts, not its value.
    this.ledger.forgivesReturns = Object.keys(habits).length > 0
    // Field initializers run before the constructor's body, so the list of steps already exists
    // here. An entry that is added more than once is drawn more often.
    if (retriesFailed) {
      const retry = () => void this.terminal.retryFailed((task) => this.ledger.reopen(task))
      this.steps.push(retry, retry)
    }
    if (asksForLogin) {
      const change = () => this.askForLogin()
      const reprint = () => this.reprint()
      this.steps.push(change, change, change, reprint, () => this.print())
    }
    if (hasLongDays) {
      const loseFiles = () => this.loseFiles()
      this.steps.push(loseFiles, loseFiles, () => this.passDay())
    }
    this.cloud.onGivenUp = (orderId) => this.noteGivenUp(orderId)
    // A server that dates orders anew gives the same ask several times. All are kept, because a
    // task is matched to its ask by the time it carries.
    this.cloud.onSentAgain = (order, sentAt) =>
      this.partOf(order).asks.at(-1)?.pushedAt.push(sentAt)
  }

  async run() {
    const { random, ledger } = this
    await this.start()
    // Stops at the first fault, since later steps would only add faults that follow from it.
    for (let step = 0; step < STEPS && !ledger.faults.length; step++) {
      // The wait that may follow is mostly short: a draw of 0.5 gives 1 + 0.0625 * 30000 = 1876
      // ms, and only draws near 1 come close to 30 s.
      await pick(random, this.steps)()
      // Often the next thing happens while the last one is still under way.
      if (random() < 0.5) await wind(1 + random() ** 4 * 30 * SECOND)
      else await this.settle()
    }
    await this.mend()
    await this.settle()
    // Each round prints one task and lets the terminal settle, so a print that brings an order
    // back is found by the comparison, and a terminal that never settles ends the loop with a
    // fault.
    while (this.waiting.length && !ledger.faults.length) {
      await this.print()
      await this.settle()
    }
    // Reports to the cloud can fail and be repeated, so they get up to 90 minutes to arrive.
    for (let wait = 0; wait < 90 && this.terminal.untold.length; wait++) await wind(MINUTE)
    const { untold } = this.terminal
    if (untold.length) ledger.complain(`the cloud never hears how order ${untold} has ended`)
    return ledger.faults
  }

  /**
   * Repeated entries make an event more likely. The arrows look up the terminal only when called,
   * as none has started when this list is built.
   */
  private readonly steps: (() => unknown)[] = [
    () => this.order(),
    () => this.order(),
    () => this.again(),
    () => this.again(),
    () => this.end('cancel'),
    () => this.end('cancel'),
    () => this.end('complete'),
    () => this.end('withdraw-reprint'),
    () => this.reprint(),
    () => this.reprint(),
    () => this.print(),
    () => this.print(),
    () => this.remove(),
    () => this.remove(),
    () => this.cloud.repeatOrders(),
    () => this.cut(),
    () => this.cut(),
    () => this.mend(),
    () => this.mend(),
    () => this.hold(),
    () => this.restart(),
    () => this.restart(),
    () => this.crashPage(),
  ]

  private order() {
    const order_id = ++this.orders
    const timestamp = new Date().toISOString()
    // No group means an order that is not divided. The pair stands twice, so that half of the
    // choices have two parts.
    const groups = pick(this.random, [[null], [1], [1, 2], [1, 2]])
    for (const group_id of groups) {
      // Keeps the file names of the parts apart: order 12 has item 120 without a group, and 121
      // and 122 for groups 1 and 2.
      const order_item_id = order_id * 10 + (group_id ?? 0)
      const file = { order_item_id, name: `${order_item_id}.pdf`, url: 'http://files.test/1' }
      const order = { id: order_id, order_sn: `S${order_id}`, target_printer: `P${group_id}` }
      const part: OwedPart = {
        orderId: order_id,
        groupId: group_id,
        asks: [],
        done: 0,
        isRecorded: false,
      }
      // The part and its ask must be in the ledger before the push, which can call onSentAgain at
      // once and look for both.
      this.ledger.parts.push(part)
      this.ledger.ask(part, timestamp, false)
      const order_data = { ...order, files: [file], ...(group_id && { group_id }) }
      this.cloud.push({ type: 'new_print_order', order_id, timestamp, order_data })
    }
    this.ledger.tell(`order ${order_id} with parts ${groups} is pushed`)
  }

  private partOf({ order_id, order_data }: Frame) {
    // The group is in the order data, the id in the frame, and the frame's id wins.
    return this.ledger.partOf({ ...(order_data as object), order_id } as PrintTask)
  }

  /**
   * Draws among the parts that fit, but returns all parts of that order, also those that do not
   * fit. The result is empty if none fits, so callers check the first one.
   */
  private pickOrder(isMeant: (part: OwedPart) => boolean) {
    const parts = this.ledger.parts.filter(isMeant)
    const chosen = parts.length ? pick(this.random, parts) : undefined
    return this.ledger.parts.filter(({ orderId }) => orderId === chosen?.orderId)
  }

  /** What the store has completed or given away needs a reprint. */
  private async again() {
    const [first] = this.pickOrder(({ ending }) => !ending || ending === 'cancel')
    if (!first) return
    // The server never says two things at the same time.
    await wind(2)
    const groups = groupsOf(this.cloud.shop, first.orderId)
    // Must be read before the cloud acts, because sending again can change the state and the
    // message of a group.
    const closed = groups.filter((group) => group.closed).map(({ message }) => this.partOf(message))
    this.ledger.tell(`order ${first.orderId} is sent again`)
    this.cloud.act(first.orderId, 'again')
    for (const { message } of groupsOf(this.cloud.shop, first.orderId)) {
      const part = this.partOf(message)
      if (!closed.includes(part)) continue
      // Only a part that was closed can be owed anew; for an open one this is the same push once
      // more. After a cancellation it counts as a reprint. Otherwise it is owed only if it is not
      // recorded as printed: a printed part ignores the same push, while one that was merely
      // deleted comes back.
      const isReprint = message.type === 'reprint_order' || part.ending === 'cancel'
      if (isReprint || !part.isRecorded) this.ledger.ask(part, String(message.timestamp), isReprint)
    }
  }

  private async reprint() {
    const parts = this.pickOrder(() => true)
    const [first] = parts
    if (!first) return
    await wind(2)
    this.ledger.tell(`order ${first.orderId} is reprinted`)
    // Tasks are matched to asks by this time, so no time may pass between here and the cloud's
    // action.
    const pushedAt = new Date().toISOString()
    for (const part of parts) this.ledger.ask(part, pushedAt, true)
    this.cloud.act(first.orderId, 'reprint')
  }

  private async end(action: 'cancel' | 'complete' | 'withdraw-reprint') {
    const parts = this.pickOrder(({ ending }) => !ending)
    const [first] = parts
    // Without a link, a server that does not repeat itself may have said something the terminal
    // missed. Its next word would then be misread, so this order is left alone.
    if (!first || this.cloud.wouldMislead(first.orderId)) return
    await wind(2)
    this.ledger.tell(`${action}: order ${first.orderId}`)
    for (const part of parts) {
      part.ending = action
      // A cancellation lets the same order print again, and a completion rules that out even if
      // nothing was printed. Withdrawing a reprint leaves the earlier print as it was.
      if (action !== 'withdraw-reprint') part.isRecorded = action === 'complete'
      // Nothing asked so far is owed any more; only a new ask raises the number above done.
      part.done = part.asks.length
    }
    this.cloud.act(first.orderId, action)
  }

  private get waiting() {
    const { store, isPrinting } = this.terminal
    return store.queue.filter((task) => !isPrinting(task))
  }

  /** The paper comes out while other things happen. */
  private async print() {
    const [task] = this.waiting
    // With a longest print of zero, jobs do not overlap: the next one waits until the terminal is
    // idle.
    if (!task || this.isHeld || (!this.longestPrint && !this.terminal.isIdle)) return
    // The part counts as printed only when the callback runs, so a task that is lost before then
    // is still owed.
    this.terminal.print(task, () => {
      this.ledger.tell(`order ${task.order_id}, part ${task.group_id} goes to its printer`)
      this.ledger.settle(task, true)
      this.compareFiles(task)
    })
    await wind(1000)
  }

  private askForLogin() {
    this.cloud.isLoginAsked = !this.cloud.isLoginAsked
    this.ledger.tell(`the network asks for a login: ${this.cloud.isLoginAsked}`)
  }

  /** when each file was found that nobody could read */
  private readonly unreadable = new Map<string, number>()

  private compareFiles({ order_id, items = [], is_reprint, pushed_at = '' }: PrintTask) {
    const contents = items.map(({ print_url = '' }) => fs.readFileSync(print_url, 'utf8'))
    for (const content of contents.filter(isLoginPage)) {
      // A login page contains the time it was served, so equal content means the same download.
      // The first find is kept: if it was at 10:00, a reprint pushed at 10:05 with that same page
      // did not fetch its file again, while one pushed at 9:55 may have it.
      const foundAt = this.unreadable.get(content) ?? Date.now()
      this.unreadable.set(content, foundAt)
      this.ledger.tell(`nobody can read the file of order ${order_id}`)
      if (is_reprint && Date.parse(pushed_at) > foundAt) {
        this.ledger.complain(`a reprint of order ${order_id} has the broken file of before`)
      }
    }
    // Of a server that tells less than usual, or more, a cancellation can be taken for an old one.
    const { tellsOnce, forgetsNothing } = this.cloud.manner
    if (tellsOnce || forgetsNothing) return
    // The simulated cloud writes each file's address into it. After a cancellation the address
    // ends in /anew, so a copy from before differs from file_url.
    const isOld = ({ file_url }: OrderItem, at: number) =>
      contents[at] !== file_url && !isLoginPage(contents[at] ?? '')
    if (items.some(isOld)) this.ledger.complain(`order ${order_id} prints an old file`)
  }

  private async remove() {
    const { waiting } = this
    if (!waiting.length || !this.terminal.isIdle || this.isHeld) return
    const task = pick(this.random, waiting)
    this.ledger.tell(`order ${task.order_id}, part ${task.group_id} is deleted`)
    // Settled before the terminal acts: when the cloud hears of the deletion, this part is no
    // longer owed and only its siblings become doubtful.
    this.ledger.settle(task, false)
    void this.terminal.remove(task)
    await wind(SECOND)
  }

  private noteGivenUp(orderId: unknown) {
    this.ledger.tell(`the cloud hears that order ${orderId} is given up`)
    for (const part of this.ledger.parts) {
      // The cloud is told of whole orders, not of parts. If part 1 is deleted while part 2 is
      // still owed, part 2 may or may not be printed, and the ledger accepts both.
      if (part.orderId === Number(orderId) && part.done < part.asks.length) part.isDoubtful = true
    }
  }

  private loseFiles() {
    this.ledger.tell('order files do not come')
    // The link stays up, so orders still arrive while their downloads fail, until the network is
    // mended.
    this.cloud.isApiThere = false
  }

  /** The next record takes the old ones away, and the program's next start forgets what it knew beyond them. */
  private async passDay() {
    if (!this.cloud.isLinkThere || !this.cloud.isApiThere) return
    await this.settle()
    this.ledger.tell('a day passes')
    // Moves the date by 25 hours without running the timers in between.
    vi.setSystemTime(Date.now() + 25 * 60 * MINUTE)
    this.cleanUp()
    for (const part of this.ledger.parts) {
      // With its record gone, a finished part may be printed once more or not, so one copy in the
      // queue is no fault. Its endings are cleared too, or settling that copy would be reported as
      // a return.
      if (part.done >= part.asks.length) part.isDoubtful = true
      for (const ask of part.asks) ask.ending = undefined
    }
  }

  /** What no order needs that may still print is gone by then. */
  private cleanUp() {
    if (!this.terminal.isIdle) return
    const { store } = this.terminal
    // Failed tasks keep their files as well, since they can be put back in the queue.
    const items = [...store.queue, ...store.getRecords().failed].flatMap((task) => task.items ?? [])
    // Compared by folder, as each download lies in a folder of its own directly below the download
    // directory.
    const needed = new Set(items.map(({ print_url = '' }) => path.dirname(print_url)))
    const downloads = getOrCreateDefaultDownloadDir()
    for (const name of fs.readdirSync(downloads)) {
      const folder = path.join(downloads, name)
      if (!needed.has(folder)) fs.rmSync(folder, { recursive: true })
    }
  }

  private cut() {
    this.ledger.tell('the network fails')
    this.cloud.cut()
    this.cloud.isApiThere = false
  }

  private async mend() {
    this.ledger.tell('the network is there')
    this.cloud.isLinkThere = true
    // Often the order server is back before the rest.
    if (this.random() < 0.5) await wind(this.random() * 2 * MINUTE)
    this.cloud.isApiThere = true
  }

  private heldUntil = 0
  private get isHeld() {
    return now() < this.heldUntil
  }

  private hold() {
    const until = now() + this.random() * 30 * SECOND
    // A shorter hold must not end a longer one: if files are held until second 20 and a new hold
    // ends at 12, it stays 20.
    this.heldUntil = Math.max(this.heldUntil, until)
    const files = [...this.disk.files.keys()]
    if (!files.length) return
    // Whether one file or all are held, isHeld stops printing, deleting and page crashes alike.
    const some = this.random() < 0.5 ? files : [pick(this.random, files)]
    this.ledger.tell(`another program holds ${some.map((file) => file.split('/').at(-1))}`)
    this.disk.holdUntil(until, ...some)
  }

  private async restart() {
    this.ledger.tell('the program ends')
    await this.terminal.kill()
    // What happens meanwhile is heard of at the next start.
    while (this.random() < 0.5) {
      // Only events of the cloud are drawn here, because this.terminal is still the one that was
      // ended. Each further event has a chance of one half.
      await pick(this.random, [
        () => this.again(),
        () => this.end('cancel'),
        () => this.reprint(),
      ])()
    }
    await this.start()
  }

  private crashPage() {
    if (this.isHeld) return
    this.ledger.tell('the page crashes')
    this.terminal.crashPage()
  }

  private async start() {
    this.ledger.tell('the program starts')
    // Cloud and disk are the same for every start, so what a new terminal knows of earlier orders
    // comes from these two.
    this.terminal = await startTerminal(this.cloud, this.disk, this.longestPrint)
    await wind(1)
  }

  /** With everything in order the terminal soon holds what was asked of it last. */
  private async settle() {
    // While part of the network is away the terminal cannot be expected to be up to date, so
    // nothing is compared.
    if (!this.cloud.isLinkThere || !this.cloud.isApiThere) return
    const isSettled = () =>
      !this.isHeld &&
      this.cloud.isLinked &&
      this.terminal.isUpToDate &&
      this.terminal.isIdle &&
      !this.cloud.unconfirmed.length
    // What is on its way to the cloud shows only when it comes back.
    let calm = 0
    // Three calm looks in a row are needed, and any unrest starts the count again. The first 60
    // waits take a second each, later ones a minute unless it is calm, which gives slow retries
    // about three hours before this counts as a fault.
    for (let wait = 0; wait < 240 && calm < 3; wait++) {
      calm = isSettled() ? calm + 1 : 0
      await wind(calm || wait < 60 ? SECOND : MINUTE)
    }
    if (calm) this.ledger.compare(this.waiting)
    else this.ledger.complain('the terminal does not settle')
  }
}
