import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OrderItem } from '../../../shared/records/print-task'
import { MemoryDisk } from '../../test-tools/memory-disk'
import { silence } from '../../test-tools/silence'
import { UnifiedQueueManager } from '../../unified-queue-manager'
import { PRINTER, PrintDesk } from '../test-print-desk'

// Every run of a test starts the program twice, each time with a task store of its own.
const running = vi.hoisted(() => ({ store: undefined as unknown }))
vi.mock('../../unified-queue-manager', async (original) => ({
  ...(await original<typeof import('../../unified-queue-manager')>()),
  getUnifiedQueueManager: () => running.store,
}))

let disk: MemoryDisk
beforeEach(() => {
  vi.useFakeTimers()
  silence()
  vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
  disk = new MemoryDisk(app.getPath('userData'))
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Outside the computer: what lies in the tray, and which items the cloud knows as printed. */
interface Outside {
  tray: string[]
  known: Set<string>
  printedAgain: string[]
}

function startProgram({ tray, known, printedAgain }: Outside) {
  const store = new UnifiedQueueManager()
  running.store = store
  const desk = new PrintDesk()
  desk.onPrint = (documents) => {
    if (!disk.hasPower) return
    tray.push(...documents)
    printedAgain.push(...documents.filter((id) => known.has(id)))
  }
  desk.onReport = ({ order_item_id, status }) => {
    if (disk.hasPower && status === 'completed') known.add(String(order_item_id))
  }
  return { store, desk }
}

const item = (order_item_id: string, color_type = 'hb'): OrderItem => ({
  order_item_id,
  color_type,
  print_url: `/orders/${order_item_id}.pdf`,
  status: 'received',
})
const order = { target_printer: PRINTER, order_id: 1, pickup_code_local_path: '/orders/cover.pdf' }
const ORDERS = [
  { ...order, id: 'merged', items: [item('a'), item('b')] },
  { ...order, id: 'one by one', items: [item('c'), item('d', 'cs')] },
]

/** Prints two orders, cuts the power, and starts again. Gives whether the cut came before the end. */
async function cutPower(cut: { atStep?: number; after?: number }) {
  disk.format({ at: cut.atStep ?? Infinity, kind: 'loses power' })
  const outside: Outside = { tray: [], known: new Set(), printedAgain: [] }
  const first = startProgram(outside)
  void first.store.addTasks(structuredClone(ORDERS))
  await vi.advanceTimersByTimeAsync(100)
  const isStored = ORDERS.every(({ id }) => first.store.isStored(id))
  first.desk.handler.start()
  await vi.advanceTimersByTimeAsync(cut.after ?? 30_000)
  const cameInTime = first.store.queue.length > 0 || !disk.hasPower
  vi.clearAllTimers()
  disk.restart()

  const { store, desk } = startProgram(outside)
  if (!isStored) void store.addTasks(structuredClone(ORDERS))
  void store.syncOfflineTasks()
  await vi.advanceTimersByTimeAsync(100)
  // The operator wants interrupted orders printed to their end.
  for (const { id } of ORDERS) void store.updateTask(id, { wasProcessing: false })
  desk.handler.start()
  await vi.advanceTimersByTimeAsync(60_000)
  vi.clearAllTimers()
  const place = JSON.stringify(cut)
  expect(store.queue, place).toEqual([])
  expect(
    store
      .getRecords()
      .success.map(({ id }) => id)
      .sort(),
    place,
  ).toEqual(['merged', 'one by one'])
  expect([...outside.known].sort(), place).toEqual(['a', 'b', 'c', 'd'])
  expect(outside.printedAgain, place).toEqual([])
  return { cameInTime, outside }
}

test('at any step of the disk', async () => {
  let atStep = 0
  do atStep++
  while ((await cutPower({ atStep })).cameInTime)
  expect(atStep).toBeGreaterThan(20)
})
test('at any moment', async () => {
  let after = 0
  do after += 250
  while ((await cutPower({ after })).cameInTime)
  expect(after).toBeGreaterThan(3000)
})
