import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../shared/records/print-task'
import { delay } from '../../shared/time-limit'
import {
  closePrintDesk,
  cover,
  item,
  openPrintDesk,
  PRINTER,
  type PrintDesk,
} from './test-print-desk'

let desk: PrintDesk
beforeEach(() => {
  desk = openPrintDesk()
})
afterEach(() => closePrintDesk(desk))

const MINUTE = 60_000
const hangs = { success: false, error: 'too slow', end: 'too slow' } as const
const halfOut = { ...hangs, end: 'stuck' } as const
const refused = { success: false, error: '', isPrinterError: true, end: 'refused' } as const
const busy = { success: false, error: 'busy', end: 'postponed' } as const

/** Each is called by its documents. They print one by one: every second one is in colour. */
const order = (documents: string, at: number): PrintTask => ({
  ...{ id: documents, order_id: documents, target_printer: PRINTER },
  createdAt: new Date(2027, 0, 2, 9, at).toISOString(),
  ...(documents.startsWith('cover') && cover),
  items: documents
    .replace('cover ', '')
    .split(' ')
    .map((id, place) => item(id, { color_type: place % 2 ? 'cs' : 'hb' })),
})

async function print(...orders: string[]) {
  for (const name of orders.flatMap((documents) => documents.split(' '))) {
    if (name.startsWith('hangs')) desk.fates[name] = { refusals: Array(9).fill(hangs) }
    if (name.startsWith('half')) desk.fates[name] = { refusals: Array(9).fill(halfOut) }
    if (name.startsWith('broken')) desk.fates[name] = { refusals: Array(9).fill(refused) }
    if (name.startsWith('busy')) desk.fates[name] = { refusals: Array(4).fill(busy) }
  }
  void desk.handler.queueManager?.addTasks(orders.map(order))
  desk.handler.start()
  await vi.advanceTimersByTimeAsync(30 * MINUTE)
  expect(desk.handler.queueManager?.queue).toEqual([])
  return desk.submitted.map((line) => line.split(' ')[0]).join(' ')
}

test.each<[string, orders: string[], tries: string]>([
  ['lets another one go first, each time', ['hangs', 'a', 'b', 'c'], 'hangs a hangs b hangs c'],
  [
    'lets another one go first also behind its like',
    ['hangs1', 'hangs2', 'a', 'b', 'c', 'd', 'e', 'f'],
    'hangs1 hangs2 a hangs1 b hangs2 c hangs1 d hangs2 e f',
  ],
  [
    'waits also behind one of which the printer gets nothing',
    ['hangs', 'broken', 'a', 'b', 'c'],
    'hangs broken a hangs b hangs c',
  ],
  ['stays together once a part is out', ['a hangs b', 'c'], 'a hangs hangs hangs b c'],
  ['stays together once a part of a document is out', ['half', 'a'], 'half half half a'],
  [
    'lets others go first again when a second document hangs',
    ['cover hangs1 hangs2 a', 'b', 'c'],
    'pickup_code hangs1 hangs1 hangs1 hangs2 b hangs2 c hangs2 merged',
  ],
  ['keeps its place when its printer was only busy', ['busy', 'a'], 'busy busy busy busy busy a'],
])('an order whose document hangs in the viewer %s', async (_, orders, tries) => {
  expect(await print(...orders)).toBe(tries)
})

test('nobody gets between its parts while a slow disk takes what came out', async () => {
  const { handler } = desk
  const store = handler._writeBackFallbackTaskState
  handler._writeBackFallbackTaskState = async (...task) => {
    await delay(2000)
    return store.apply(handler, task)
  }
  expect(await print('a hangs b', 'c')).toBe('a hangs hangs hangs b c')
})

test.each([
  ['its document hung in the viewer', [hangs]],
  ['the viewer could not start', [busy, busy, busy]],
])('an order that waits since %s comes back with its printer', async (_, refusals) => {
  desk.fates.a = { refusals: [...refusals] }
  const { queueManager } = desk.handler
  void queueManager?.addTask(order('a', 1))
  desk.handler._resolvePrinterHealthGate = async () =>
    desk.fates.a?.refusals?.length
      ? { pass: true, status: 'normal' }
      : { pass: false, status: 'offline' }
  desk.handler.start()
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  const failed = queueManager?.getRecords().failed ?? []
  expect(failed.map((record) => desk.handler._isRevivablePrinterFailure(record))).toEqual([true])
})
