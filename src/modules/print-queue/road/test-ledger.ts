import type { AbandonEntry } from '../../../shared/records/abandon-entry'
import type { PrintTask } from '../../../shared/records/print-task'
import { RECORD_TYPES } from '../../../shared/records/queue-data'
import { PRINT_RETENTION_MS, type UnifiedQueueManager } from '../../unified-queue-manager'
import type { Program } from './test-shop'

const UNSEEN = 'its job or its printer was deleted when nobody could see that'

export interface Part {
  /** a printer may get it: once, and again when somebody who knows of the first time has decided so */
  isDue: boolean
  /** one has got it, and it was not deleted since */
  isAtPrinter: boolean
  papers: number
  /** a printer has it, and its last page is still to come */
  isAwaited?: boolean
  /** somebody has deleted its job in Windows' own window, or its printer */
  isThrownAway?: true
  /** … and the program has had the time to write that down */
  isNoted?: boolean
  /** the program could not see it for a while, and takes it for lost if it was out by then */
  isMissed?: true
  excuse?: Excuse | undefined
}

/** Why an item may be called printed before its last page is out: nobody could know better. */
type Excuse =
  | 'its printer has told nothing for half an hour'
  | 'nobody could list the jobs of its printer'
  | typeof UNSEEN
  | 'its viewer was ended together with the program'
  | 'the rest of its order was given up'

/** By the operator or by the cloud. A crash can undo it until it is told to be done. */
type GivenUp = 'no' | 'perhaps' | 'yes'

export interface OwedOrder {
  key: string
  orderId: number
  orderedAt: number
  /** of each of its items */
  copies: number
  pages: number
  /** the part whose file nobody can read */
  damaged: string | undefined
  /** as the order server sends it */
  frame: Record<string, unknown>
  /** by the names of their files */
  parts: Map<string, Part>
  /** the order server waits for these */
  unconfirmed: Set<string>
  isConfirmed: boolean
  givenUp: GivenUp
  /** perhaps too late: what its printer has by then may come out */
  isCancelled?: true
  /** since when the program that runs knows of that */
  withdrawnSince?: number | undefined
  /** what has happened to it, for whoever looks into a fault */
  story: string[]
}

export const COVER = 'cover'

const STANDSTILL_MS = 30 * 60_000
/** A document may be on its way when its order is withdrawn. */
const WITHDRAWAL_MS = 60_000

/** One order gives a task for each of its printers. */
export const keyOf = ({ order_id, group_id }: Pick<PrintTask, 'order_id' | 'group_id'>) =>
  `${order_id}-${group_id}`

/** Every task and every record. */
export function allOf(store: UnifiedQueueManager): PrintTask[] {
  const records = store.getRecords()
  return [store.queue, ...RECORD_TYPES.map((type) => records[type])].flat()
}

/** What the shop owes its customers, kept outside of the program and compared with what it does. */
export class Ledger {
  readonly orders = new Map<string, OwedOrder>()
  /** deleted waiting orders, of which the cloud has to hear */
  private readonly abandoned = new Map<unknown, OwedOrder>()
  private readonly heard = new Set<unknown>()
  readonly faults: string[] = []

  constructor(
    /** so long the printer that has this part has told nothing of it, though it is its turn */
    private readonly standstillOf: (name: string) => number = () => 0,
  ) {}

  note(
    orderId: number,
    key: string,
    items: string[],
    details: Pick<OwedOrder, 'frame' | 'copies' | 'pages' | 'damaged'>,
  ) {
    const names = [...items, `${key}#${COVER}`]
    const parts = names.map(
      (name) => [name, { isDue: true, isAtPrinter: false, papers: 0 }] as const,
    )
    this.orders.set(key, {
      key,
      orderId,
      orderedAt: Date.now(),
      ...details,
      parts: new Map(parts),
      unconfirmed: new Set(items),
      isConfirmed: false,
      givenUp: 'no',
      story: [],
    })
    this.tell(key, 'is ordered')
  }

  /** Item by item. */
  confirm(name: string) {
    const [order] = this.lookUp(name)
    order.unconfirmed.delete(name)
    if (order.unconfirmed.size || order.isConfirmed) return
    order.isConfirmed = true
    this.tell(order.key, 'is confirmed')
  }

  cancel(order: OwedOrder) {
    order.isCancelled = true
    order.givenUp = 'perhaps'
    this.tell(order.key, 'is cancelled')
  }

  /** The program has got the notice, and its store can be changed. */
  hearOfWithdrawal(orderId: number) {
    for (const order of this.orders.values()) {
      if (order.orderId === orderId) order.withdrawnSince ??= performance.now()
    }
  }

  /** Nobody knows what the program that has just ended had written down. */
  forgetWithdrawals() {
    for (const order of this.orders.values()) {
      order.withdrawnSince = undefined
      // Nor what it had seen of Windows' own window.
      for (const part of order.parts.values()) {
        if (part.isThrownAway && !part.isNoted) part.excuse ??= UNSEEN
      }
    }
  }

  /** `ending` tells what came of it; `isWaiting`: the cloud is to hear of it. */
  async giveUp(task: PrintTask, ending: Promise<GivenUp>, isWaiting = false) {
    const order = this.find(task)
    // An earlier wish may still be under way.
    const { givenUp: before } = order
    order.givenUp = 'perhaps'
    this.tell(order.key, 'is to be given up')
    const outcome = await ending
    // Without its receipt the order server sends it again, and perhaps has done so already.
    const isOpen = outcome === 'yes' ? !order.isConfirmed : before === 'perhaps'
    order.givenUp = isOpen ? 'perhaps' : outcome
    this.tell(order.key, `given up: ${outcome}`)
    if (isWaiting && outcome === 'yes') this.abandoned.set(task.order_id, order)
  }

  hearOfAbandoned(orderIds: unknown[]) {
    for (const id of orderIds) this.heard.add(id)
  }

  /** Somebody has decided that the task prints once more; `all`: also what had come out. */
  printAgain(task: PrintTask, all = false) {
    const { key, parts } = this.find(task)
    this.tell(key, `is to be printed again${all ? ', all of it' : ''}`)
    // After a stop the program knows what Windows prints without it.
    const whole = task.handedOver?.filter(({ isWhole, isInDoubt }) => isWhole && !isInDoubt) ?? []
    const isToCome = (part: Part) => {
      part.isDue = true
      part.isAtPrinter &&= task.wasProcessing === true
    }
    for (const [at, { order_item_id, status }] of task.items?.entries() ?? []) {
      const part = parts.get(String(order_item_id))
      const isOut = status === 'completed' || whole.some(({ items }) => items.includes(at))
      if (part && (all || !isOut)) isToCome(part)
    }
    const cover = parts.get(`${key}#${COVER}`)
    const isCoverOut = task.pickup_code_printed || whole.some(({ hasCover }) => hasCover)
    if (cover && !isCoverOut) isToCome(cover)
  }

  /** Once the rest of an interrupted order is given up, what Windows has whole of it is called printed. */
  countWhole(task: PrintTask) {
    const { parts } = this.find(task)
    for (const { isWhole, items } of task.handedOver ?? []) {
      for (const at of isWhole ? items : []) {
        const part = parts.get(String(task.items?.[at]?.order_item_id))
        if (part && !part.papers) part.excuse = 'the rest of its order was given up'
      }
    }
  }

  /** `sheets`: each part as often as it is to come out */
  handOver(sheets: string[]) {
    for (const name of new Set(sheets)) {
      const [order, part] = this.lookUp(name)
      const copies = sheets.filter((sheet) => sheet === name).length
      if (copies !== (name.endsWith(COVER) ? 1 : order.copies)) {
        this.complain(name, `is printed ${copies} times`)
      }
      if (name === order.damaged) this.complain(name, 'is printed though it is damaged')
      // Without its cover nobody finds an order: one that may have been deleted comes again with the rest.
      const isDoubtful = (part.isThrownAway || part.isMissed) && name.endsWith(COVER)
      if (!part.isDue && !isDoubtful) this.complain(name, 'is printed again unasked')
      if (order.givenUp === 'yes') this.complain(name, 'is printed after it was given up')
      if (performance.now() - (order.withdrawnSince ?? Infinity) > WITHDRAWAL_MS) {
        this.complain(name, 'is printed after it was withdrawn')
      }
      this.tell(name, 'goes to the printer')
      Object.assign(part, { isDue: false, isAtPrinter: true, isAwaited: true, excuse: undefined })
    }
  }

  hearOfItem(name: string, status: unknown) {
    const [order, part] = this.lookUp(name)
    this.tell(name, `is reported as ${status}`)
    const isOut = part.isAtPrinter ? !part.isAwaited : !part.isDue
    if (status !== 'completed' || isOut || order.isCancelled) return
    if (this.standstillOf(name) >= STANDSTILL_MS) {
      part.excuse = 'its printer has told nothing for half an hour'
    }
    const { excuse } = part
    if (excuse) this.tell(name, `is not out, which is excused: ${excuse}`)
    else this.complain(name, 'is reported as printed')
  }

  /** Its job was deleted before it came out. */
  handBack(names: string[]) {
    for (const name of names) {
      this.tell(name, 'is deleted at the printer')
      const taken = { isDue: true, isAtPrinter: false, isAwaited: false }
      Object.assign(this.lookUp(name)[1], taken)
    }
  }

  excuse(names: string[], excuse: Excuse | undefined) {
    for (const name of names) this.lookUp(name)[1].excuse = excuse
  }

  /** The shopkeeper has deleted its job himself, or its printer. */
  throwAway(names: string[], isSeen: boolean) {
    for (const name of names)
      Object.assign(this.lookUp(name)[1], { isThrownAway: true, isNoted: false })
    if (!isSeen) this.excuse(names, UNSEEN)
  }

  noteThrownAway(names: string[]) {
    for (const name of names) this.lookUp(name)[1].isNoted = true
  }

  miss(names: string[]) {
    for (const name of names) this.lookUp(name)[1].isMissed = true
  }

  /** As Windows counts them. */
  pagesOf(name: string) {
    const [{ pages }] = this.lookUp(name)
    return name.endsWith(COVER) ? 1 : pages
  }

  layIntoTray(names: string[]) {
    for (const name of names) {
      const [, part] = this.lookUp(name)
      part.papers++
      part.isAwaited = false
    }
  }

  /** What was confirmed is there, once; what was given up is not, and the cloud has heard of it or will. */
  compare({ store, outbox }: Pick<Program, 'store' | 'outbox'>) {
    const entries = allOf(store)
    for (const order of this.orders.values()) {
      const places = entries.filter((entry) => keyOf(entry) === order.key).length
      const isPurged = Date.now() - order.orderedAt > PRINT_RETENTION_MS
      const isOwed = order.isConfirmed && order.givenUp === 'no' && !isPurged
      if (places > 1) this.complain(order.key, `is there ${places} times`)
      if (order.isCancelled) continue
      if (isOwed && !places) this.complain(order.key, 'is lost')
      if (order.givenUp === 'yes' && places) this.complain(order.key, 'is back')
      if (order.givenUp !== 'perhaps') continue
      if (places) order.givenUp = 'no'
      else if (order.isConfirmed) order.givenUp = 'yes'
    }
    // Also what is on its way to the cloud just now.
    const { batch } = outbox as unknown as { batch: AbandonEntry[] }
    const notices = new Set<unknown>(
      [...batch, ...outbox.getPendingList()].map(({ order_id }) => order_id),
    )
    for (const [id, { key }] of this.abandoned) {
      if (!notices.has(id) && !this.heard.has(id))
        this.complain(key, 'was given up, and the cloud will never hear of it')
    }
  }

  /** Once all printers have done their work. */
  comparePaper(store: UnifiedQueueManager) {
    for (const task of allOf(store)) {
      for (const { order_item_id, status } of task.items ?? []) {
        const name = String(order_item_id)
        const [{ isCancelled }, { papers, excuse }] = this.lookUp(name)
        if (status === 'completed' && !papers && !excuse && !isCancelled) {
          this.complain(name, 'is called printed')
        }
      }
    }
  }

  /** What is so old that the program has forgotten it, too. */
  forget(isOld: (order: OwedOrder) => boolean) {
    for (const order of this.orders.values()) {
      if (!isOld(order)) continue
      this.orders.delete(order.key)
      this.abandoned.delete(order.orderId)
      this.heard.delete(order.orderId)
    }
  }

  tellAll(event: string) {
    for (const key of this.orders.keys()) this.tell(key, event)
  }

  /** `name`: of an order or of one of its parts */
  complain(name: string, fault: string) {
    this.faults.push(this.tell(name, fault).story.join('\n'))
  }

  tell(name: string, event: string) {
    const order = this.orders.get(name.split('#')[0] as string) as OwedOrder
    order.story.push(`${new Date().toISOString().slice(5, 19)} ${name} ${event}`)
    return order
  }

  private find(task: PrintTask) {
    return this.orders.get(keyOf(task)) as OwedOrder
  }

  private lookUp(name: string): [OwedOrder, Part] {
    const order = this.orders.get(name.split('#')[0] as string) as OwedOrder
    return [order, order.parts.get(name) as Part]
  }
}
