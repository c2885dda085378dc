import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OrderAbandon } from '../order/order-abandon'
import { type Fault, MemoryDisk } from '../test-tools/memory-disk'
import { silence } from '../test-tools/silence'
import { UnifiedQueueManager } from '../unified-queue-manager'

const running = vi.hoisted(() => ({ outbox: undefined as unknown }))
vi.mock('../order/order-abandon', async (original) => ({
  ...(await original<typeof import('../order/order-abandon')>()),
  getOrderAbandon: () => running.outbox,
}))
vi.mock('../order/abandon-request', () => ({ sendAbandonBatch: async () => 'no cloud' }))

const folder = app.getPath('userData')
const queuePath = path.join(folder, 'print-queue.json')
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

function startProgram() {
  const outbox = new OrderAbandon()
  running.outbox = outbox
  return { outbox, store: new UnifiedQueueManager() }
}

type Running = ReturnType<typeof startProgram>

async function work(store: UnifiedQueueManager) {
  await Promise.all(['a', 'b', 'c'].map((id) => store.addTask({ id, order_id: id })))
  await store.archive({ id: 'a' }, 'failed')
  await Promise.all([store.removeTask('b'), store.requeue('a', 'failed', {})])
  await store.archive({ id: 'c' }, 'success')
}

const contentOf = ({ store, outbox }: Running) => ({
  queue: store.queue.map(({ id, status }) => [id, status]),
  finished: store.getRecords().success.map(({ id }) => id),
  failed: store.getRecords().failed.map(({ id }) => id),
  givenUp: outbox.getPendingList().map((notice) => notice.order_id),
})

test('the end of the session keeps the last state, whatever write is under way', async () => {
  for (let at = 1, wasReached = true; wasReached; at++) {
    disk.format({ at, kind: 'is slow' })
    const evening = startProgram()
    work(evening.store).catch(() => {}) // the overtaken write fails
    for (let waited = 0; disk.steps < at && waited < 2000; waited += 10) {
      await vi.advanceTimersByTimeAsync(10)
    }
    wasReached = disk.steps >= at
    evening.store.addTask({ id: 'last' }).catch(() => {})
    const [first] = evening.store.queue
    if (first) first.status = 'processing'
    evening.outbox.addAbandon('d')
    const expected = contentOf(evening)

    evening.outbox.saveAtOnce()
    evening.store.saveAtOnce()
    disk.endProgram()
    await vi.advanceTimersByTimeAsync(1000)
    vi.clearAllTimers()
    disk.startProgram()
    expect(contentOf(startProgram()), `step ${at}`).toEqual(expected)
  }
  expect(disk.steps).toBeGreaterThan(20)
})

test('the last moment leaves alone what another program has held since the start', async () => {
  disk.write(queuePath, '{"queue":[{"id":"a","status":"received"}]}')
  disk.holdUntil(Date.now() + 1000, queuePath)
  const { store } = startProgram()
  store.saveAtOnce()
  await vi.advanceTimersByTimeAsync(1000)
  store.saveAtOnce()
  expect(contentOf(startProgram()).queue).toEqual([['a', 'received']])
})

test.each<Fault>(['is slow', 'fails'])(
  'a removed task is gone from the disk only when its notice to the cloud is there: a step %s',
  async (fault) => {
    for (let at = 1, wasReached = true; wasReached; at++) {
      disk.format()
      const { store, outbox } = startProgram()
      // The answer of the cloud, whatever it is, would bring another write.
      vi.spyOn(outbox, 'flushPending').mockResolvedValue()
      void store.addTask({ id: 'a', order_id: 'a' })
      await vi.advanceTimersByTimeAsync(100)
      disk.restart({ at, kind: fault })
      let lostAt = 0
      disk.onStep = () => {
        const { queue, givenUp } = stored()
        if (!queue.length && !givenUp.length) lostAt = disk.steps
      }
      store.removeTask('a').catch(() => {})
      await vi.advanceTimersByTimeAsync(5000)
      disk.onStep = () => {}
      wasReached = disk.steps >= at
      expect(lostAt, `step ${at}`).toBe(0)
      expect(stored().queue).toEqual([])
      vi.clearAllTimers()
    }
  },
)

/** What any start would find now. */
function stored(): { queue: unknown[]; givenUp: unknown[] } {
  const parse = (name: string, none: string) =>
    JSON.parse(disk.files.get(path.join(folder, name))?.text ?? none)
  return {
    queue: parse('print-queue.json', '{"queue":[]}').queue,
    givenUp: parse('abandon-pending.json', '[]'),
  }
}
