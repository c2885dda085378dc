import { EventEmitter } from 'node:events'
import os from 'node:os'
import { app, type BrowserWindow } from 'electron'
import { vi } from 'vitest'
import { watchSessionEnd } from '../../../main/closing/session-end'
import type { ShellContext } from '../../../main/context'
import { finalizeTasks } from '../../../main/ipc/finalize-tasks'
import { RECORD_TYPES } from '../../../shared/records/queue-data'
import { shellState } from '../../../shell-state'
import type { MemoryDisk } from '../../test-tools/memory-disk'
import { launchInstaller } from '../../updater/installer-launch'
import { beginDay, breathe, forgetTimers, wind } from '../road/test-clock'
import { COVER, keyOf, type OwedOrder } from '../road/test-ledger'
import { running } from '../road/test-mocks'
import type { Habit } from '../road/test-printer'
import { startProgram } from '../road/test-program'
import { MINUTE, TestShop } from '../road/test-shop'
import type { Pace } from '../road/test-viewer'

interface Kind {
  items: number
  copies?: number
  hasCover?: boolean
  isDuplex?: boolean
  isPhoto?: boolean
  /** nobody can read the first file */
  isDamaged?: boolean
}

export const KINDS = {
  merged: { items: 2, copies: 2, hasCover: true },
  'one by one': { items: 2, copies: 2, hasCover: true, isDuplex: true },
  'with a bad file': { items: 3, hasCover: true, isDamaged: true },
  single: { items: 1 },
  photo: { items: 2, isPhoto: true },
} satisfies Record<string, Kind>

/** Of the program, or almost. */
export const ENDS = [
  'crash',
  'end of the process tree',
  'quit',
  'update',
  'forced update',
  'refused update',
  'refused forced update',
  'power cut',
  'end of session',
  'spared by Windows',
  'page',
] as const
export type End = (typeof ENDS)[number]

export interface Life {
  kind: keyof typeof KINDS
  /** how the program ends, and again after its next start */
  ends: End[]
  /** so many events after the printing has begun; the second end comes as many after the start */
  after: number
  /** the operator wants interrupted orders printed to their end, or nobody answers */
  isWanted: boolean
  isJammed: boolean
  /** milliseconds until the next start, and from the last one until the printers are well */
  pause: number
  rest: number
  habit?: Habit
  /** so long the viewers wait for their printer, whose driver asks something */
  wait?: number
  /** another PC shares the printers, and starts so long after this one */
  late?: number
}

const OUTAGES: End[] = ['power cut', 'end of session']
const SURVIVED: End[] = ['page', 'refused update', 'refused forced update', 'spared by Windows']
/** The program looks at its printers' jobs so often, and writes down what it sees. */
const NEWS_MS = 200
/** Windows lets a program live for so long after it has ended the others. */
const LAST_MOMENT_MS = 1500

/** One shop with one order, whose program ends in the middle of it. */
class StoppedShop extends TestShop {
  /** by item, what the cloud has heard last */
  readonly heard = new Map<string, unknown>()
  readonly givenUp = new Set<unknown>()
  /** of Windows */
  private startedAt = 0
  /** what the driver asks */
  private answeredAt = 0

  constructor(
    private readonly life: Life,
    private readonly pcDisk: MemoryDisk,
  ) {
    // The operator deletes what he is asked about when the number is low.
    super(() => (life.isWanted ? 0.5 : 0.1), 1000, pcDisk)
    this.isCalm = true
    for (const printer of this.printers) {
      printer.habit = life.habit ?? 'none'
      if (life.late) printer.name = `\\\\BACK-ROOM\\${printer.name}`
    }
    vi.spyOn(os, 'uptime').mockImplementation(() => (Date.now() - this.startedAt) / 1000)
  }

  override world(isOver: () => boolean) {
    const world = super.world(isOver)
    const { hearOfItem, hearOfAbandoned } = world
    world.hearOfItem = (report) => {
      if (!isOver()) this.heard.set(String(report.order_item_id), report.status)
      hearOfItem(report)
    }
    world.hearOfAbandoned = (orders) => {
      for (const order of isOver() ? [] : orders) this.givenUp.add(order)
      hearOfAbandoned(orders)
    }
    return world
  }

  takeOrder(): OwedOrder {
    const {
      items: count,
      copies = 1,
      hasCover,
      isDuplex,
      isPhoto,
      isDamaged,
    }: Kind = KINDS[this.life.kind]
    const order_id = 1001
    const group_id = isPhoto ? 2 : 1
    const key = keyOf({ order_id, group_id })
    const addressOf = (name: string) => `http://files.test/${encodeURIComponent(name)}`
    const items = Array.from({ length: count }, (_, item) => `${key}#${item}`)
    const print_settings = {
      copy_num: copies,
      ...(isDuplex && { printWay: { value_code: 'sm' } }),
      ...(isPhoto && { method: { value_code: 'photo' }, format_size: '6' }),
    }
    const order_data = {
      id: order_id,
      order_sn: `S${order_id}`,
      group_id,
      printer_type: isPhoto ? 2 : 1,
      target_printer: this.printers[isPhoto ? 1 : 0]?.name,
      files: items.map((order_item_id) => ({
        product_content: { print_settings },
        order_item_id,
        name: `${order_item_id}.pdf`,
        url: addressOf(order_item_id),
      })),
      pickup_code_url: hasCover ? addressOf(`${key}#${COVER}`) : '',
    }
    const frame = { type: 'new_print_order', order_id, order_data }
    const damaged = isDamaged ? items[0] : undefined
    this.ledger.note(order_id, key, items, { frame, copies, pages: 6, damaged })
    this.push()
    if (this.life.wait) this.answeredAt = performance.now() + 10_000 + this.life.wait
    return this.ledger.orders.get(key) as OwedOrder
  }

  protected override paceOf({ takes }: Pace) {
    return { takes, wait: Math.max(0, this.answeredAt - performance.now()) }
  }

  /** Their program lives on for a moment, and sees that. */
  endSession() {
    this.endViewers()
    running.endAll('viewers')
  }

  /** What happens to the PC meanwhile. The program itself is dead already. */
  async pass(how: End, pause: number) {
    const isOutage = OUTAGES.includes(how)
    if (how === 'power cut') this.pcDisk.restart()
    else this.pcDisk.startProgram()
    if (how.endsWith('update')) this.endViewers()
    for (const printer of this.printers) {
      if (how === 'power cut') this.ledger.handBack(printer.loseHalfJobs())
      if (isOutage) printer.isReady = false
    }
    await wind(pause)
    if (!isOutage) return
    // As with a quick start of Windows, its clock goes on when only the session has ended.
    if (how === 'power cut') this.startedAt = Date.now()
    for (const printer of this.printers) {
      if (this.life.late) printer.goAway(this.life.late)
      else printer.startSpooler()
      printer.isReady = !this.life.isJammed
    }
  }
}

/** From one timer to the next. */
async function pass(events: number, { printers }: StoppedShop, how: End) {
  for (let event = 0; event < events; event++) {
    vi.advanceTimersToNextTimer()
    await breathe()
  }
  // Before these it writes down all that it knows.
  if (/update|session|spared/.test(how)) return
  while (printers.some((printer) => printer.hasNews(NEWS_MS))) await wind(50)
}

type Running = Awaited<ReturnType<typeof startProgram>>

/** False: the program goes on. */
async function end(program: Running, how: End, shop: StoppedShop) {
  if (how === 'page') program.crashPage()
  if (how === 'quit') await program.quit()
  if (how.endsWith('update')) await install(how)
  if (how === 'end of session' || how === 'spared by Windows') {
    const window = new EventEmitter()
    watchSessionEnd(window as BrowserWindow)
    window.emit('session-end')
    shop.endSession()
    await wind(LAST_MOMENT_MS)
  }
  if (SURVIVED.includes(how)) return false
  await program.kill({ isTree: how === 'end of the process tree' })
  return true
}

/** Until the program ends for the installer, or that has given up. */
async function install(how: End) {
  const context = {
    getUnifiedQueueManager: () => shellState.unifiedQueueManager,
    getAutoPrintQueueHandler: () => shellState.autoPrintQueueHandler,
    getMainWindow: () => shellState.mainWindow,
  }
  if (how.endsWith('forced update')) {
    void finalizeTasks(context as ShellContext)
    await wind(3000)
  }
  let isOver = false
  const end = () => {
    isOver = true
  }
  vi.spyOn(app, 'exit').mockImplementation(end)
  launchInstaller('setup.exe', () => {}).catch(end)
  if (how.startsWith('refused')) setTimeout(() => running.endAll('installers'), 1000)
  await wind(MINUTE, () => isOver)
}

/** Gives what is wrong in the end. */
export async function live(life: Life, disk: MemoryDisk) {
  beginDay(1)
  disk.format()
  const shop = new StoppedShop(life, disk)
  let program = await startProgram(shop, disk)
  await wind(20_000)
  program.handler.pauseQueue()
  const order = shop.takeOrder()
  await wind(10_000)
  program.handler.resumeQueue()
  for (const how of life.ends) {
    await pass(life.after, shop, how)
    for (const printer of shop.printers) printer.isReady = !life.isJammed
    shop.ledger.tellAll(how)
    if (!(await end(program, how, shop))) continue
    await shop.pass(how, life.pause)
    program = await startProgram(shop, disk)
  }
  await wind(life.rest + (life.late ?? 0))
  for (const printer of shop.printers) printer.isReady = true
  for (let minute = 0; minute < 20 && program.store.queue.length; minute++) await wind(MINUTE)
  await wind(3 * MINUTE)
  const faults = findFaults(shop, order, life, program)
  await program.kill()
  forgetTimers()
  return faults.length ? [...faults, order.story.join('\n')] : []
}

function findFaults(
  { printers, heard, givenUp, ledger }: StoppedShop,
  { key, orderId, parts, copies, damaged, story }: OwedOrder,
  { kind, ends, isWanted, isJammed, wait = 0 }: Life,
  { store }: Running,
) {
  const { hasCover = false }: Kind = KINDS[kind]
  const isForced = ends.some((end) => end.endsWith('forced update'))
  // The start after such an update ends the order at once, and counts what Windows has whole.
  const faults = ledger.faults
    .map((fault) => fault.split('\n').at(-1)?.slice(15))
    .filter((fault) => !isForced || !fault?.endsWith('is reported as printed'))
  const complain = (isSo: boolean, fault: string) => void (isSo && faults.push(fault))
  complain(
    printers.some(({ isBusy }) => isBusy),
    'its printer never ends',
  )
  complain(store.queue.length > 0, 'it waits for ever')
  const items = [...parts].filter(([name]) => !name.endsWith(COVER))
  const isInTray = items.some(([, { papers }]) => papers > 0)
  // It may have come out while no program ran, and nobody has ever seen its job.
  const isUnseen = wait > 0
  const isDeleted = !isWanted && story.some((event) => event.endsWith('is to be given up'))
  for (const [name, { papers, excuse }] of items) {
    const told = heard.get(name)
    const due = name === damaged ? 0 : copies
    complain(papers > due, `${name} is there ${papers} times`)
    // In a jam, for an update that does not wait, or half in the tray an order fails, and the board shows it. So does
    // one whose viewers have waited for too long.
    const isHalf = printers.some(({ waste }) => waste.has(name))
    const mayFail = isJammed || isHalf || isForced || wait > MINUTE
    const isExcused = isDeleted || excuse || (mayFail && told === 'failed')
    complain(papers < due && !isExcused, `${name} is lost`)
    const isKnownOut = told === 'completed' || (isUnseen && told === 'failed')
    complain(papers > 0 && !isKnownOut, `${name} is there, and called ${told}`)
    const isKnown = told === 'failed' || givenUp.has(orderId) || excuse
    complain(!papers && !isKnown, `${name} is called ${told}`)
  }
  const { papers: covers = 0, excuse } = parts.get(`${key}#${COVER}`) ?? {}
  complain(covers > Number(hasCover) && !isUnseen, 'its cover is there twice')
  // A cover whose viewer hangs twice is given up.
  const mayMiss = isDeleted || excuse || wait > MINUTE
  complain(hasCover && isInTray && !covers && !mayMiss, 'its cover is lost')
  complain(isInTray && givenUp.has(orderId), 'it lies in the tray, and is given up')
  const records = store.getRecords()
  const lists = RECORD_TYPES.filter((type) => records[type].length)
  const isKept = /success|partial/.test(lists.join()) || (isUnseen && lists.includes('failed'))
  complain(isInTray && !isKept, `its record is in ${lists}`)
  return faults
}
