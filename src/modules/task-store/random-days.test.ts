import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RECORD_TYPES } from '../../shared/records/queue-data'
import { type Fault, MemoryDisk } from '../test-tools/memory-disk'
import { pick, randomNumbers } from '../test-tools/random-numbers'
import { silence } from '../test-tools/silence'
import { UnifiedQueueManager } from '../unified-queue-manager'

vi.mock('../order/order-abandon', () => ({
  getOrderAbandon: () => ({ addAbandon() {}, flushPending: async () => {} }),
}))

/** More of them find rarer faults: `RANDOM_DAYS=30000 npx vitest run --project main random-days` */
const DAYS = Number(process.env.RANDOM_DAYS ?? 300)
const FIRST_DAY = Number(process.env.FIRST_RANDOM_DAY ?? 1)
const ORDERS = ['a', 'b', 'c']

/** Each move gives it a new number: an order that comes back as it was two moves ago would print again. */
type Place = `${'queue' | 'records'} ${number}` | 'gone'
let moves = 0

/** Where an order may be found after a stop: where it was last confirmed to be, or where it has gone since. */
class Whereabouts {
  private moves: { to: Place }[] = [{ to: 'gone' }]

  get possible() {
    return this.moves.map(({ to }) => to)
  }

  /** A change that could not be written may be on disk later all the same. */
  async follow(to: Place, change: Promise<unknown>) {
    const move = { to }
    this.moves.push(move)
    try {
      await change
      // The files may keep an entry whose id has come back in the meantime.
      if (to === 'gone' && this.moves.at(-1) !== move) return
      // Nothing is left to confirm when a later change was confirmed first.
      this.moves = this.moves.slice(Math.max(0, this.moves.indexOf(move)))
    } catch {
      // it stays possible
    }
  }

  found(place: Place) {
    this.moves = [{ to: place }]
  }
}

const folder = app.getPath('userData')
let disk: MemoryDisk
beforeEach(() => {
  vi.useFakeTimers()
  silence()
  vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
  disk = new MemoryDisk(folder)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Orders come, are printed, retried and given up, in any order and at any speed, until the power fails. */
async function live(
  store: UnifiedQueueManager,
  orders: Map<string, Whereabouts>,
  random: () => number,
) {
  while (true) {
    const id = pick(random, ORDERS)
    const records = store.getRecords()
    const list = RECORD_TYPES.find((type) => records[type].some((entry) => entry.id === id))
    const change = (): [Place, Promise<unknown>] => {
      if (list && random() < 0.3) return ['gone', store.removeFromRecords(id, list)]
      const order = { printed_items: ++moves, status: 'received' } as const
      if (list) return [`queue ${moves}`, store.requeue(id, list, order)]
      if (!store.getTask(id)) return [`queue ${moves}`, store.addTask({ id, ...order })]
      if (random() < 0.2) return ['gone', store.removeTask(id, { allowProcessing: true })]
      if (random() < 0.2) return [`queue ${moves}`, store.updateTask(id, order)]
      return [`records ${moves}`, store.archive({ id, ...order }, pick(random, RECORD_TYPES))]
    }
    const followed = orders.get(id)?.follow(...change())
    if (random() < 0.3) await followed
    else await new Promise((resolve) => setTimeout(resolve, random() ** 3 * 100))
  }
}

function find(store: UnifiedQueueManager, id: string): Place[] {
  const records = store.getRecords()
  return [
    ...store.queue
      .filter((task) => task.id === id)
      .map(({ printed_items = 0 }) => `queue ${printed_items}` as const),
    ...RECORD_TYPES.flatMap((type) => records[type])
      .filter((entry) => entry.id === id)
      .map(({ printed_items = 0 }) => `records ${printed_items}` as const),
  ]
}

test.each(Array.from({ length: Math.ceil(DAYS / 100) }, (_, index) => FIRST_DAY + index * 100))(
  'no order is lost, doubled or printed again on a hundred random days from %i on',
  async (first) => {
    for (let day = first; day < first + 100; day++) await spendDay(day)
  },
)

async function spendDay(day: number) {
  const random = randomNumbers(day)
  const orders = new Map(ORDERS.map((id) => [id, new Whereabouts()]))
  const faults = () => {
    const some: { at: number; kind: Fault }[] = []
    while (random() < 0.5) {
      some.push({ at: Math.ceil(random() * 60), kind: random() < 0.7 ? 'fails' : 'is slow' })
    }
    return [...some, { at: Math.ceil(random() * 60), kind: 'loses power' as const }]
  }
  vi.clearAllTimers()
  disk.format(...faults())
  let store = await start(random)
  for (const part of ['morning', 'noon', 'evening']) {
    let stored: string[] = []
    disk.onPowerLoss = () => {
      stored = ORDERS.filter((id) => store.isStored(id))
    }
    void live(store, orders, random)
    while (disk.hasPower) {
      await vi.advanceTimersByTimeAsync(50)
      if (random() < 0.02) holdOneFile(random)
    }
    vi.clearAllTimers()
    disk.restart(...faults())
    store = await start(random)
    for (const [id, whereabouts] of orders) {
      const places = find(store, id)
      const place = places[0] ?? 'gone'
      const why = `day ${day}, ${part}, order ${id}`
      expect(places.length, why).toBeLessThan(2)
      expect(whereabouts.possible, why).toContain(place)
      if (stored.includes(id)) expect(place, why).not.toBe('gone')
      whereabouts.found(place)
    }
  }
}

/** Another program has it open for a while. */
function holdOneFile(random: () => number) {
  const name = pick(random, ['print-queue.json', 'print-records.json'])
  disk.holdUntil(Date.now() + random() * 10_000, path.join(folder, name))
}

/** Sometimes a virus scanner has the files first. */
async function start(random: () => number) {
  const isHeld = random() < 0.2 && disk.names().includes('print-queue.json')
  const heldFor = isHeld ? 1 + random() * 40_000 : 0
  disk.holdUntil(Date.now() + heldFor)
  const store = new UnifiedQueueManager()
  void store.syncOfflineTasks()
  // An order that the cloud sends again meanwhile must not be taken for a new one.
  if (isHeld) await expect(store.addTask({ id: 'a' })).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(isHeld ? heldFor + 500 : 0)
  return store
}
