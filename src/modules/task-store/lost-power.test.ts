import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../shared/records/print-task'
import { type ArchiveEntry, RECORD_TYPES } from '../../shared/records/queue-data'
import { DirectoryListener } from '../auto-print/directory-listener'
import { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { type Fault, MemoryDisk } from '../test-tools/memory-disk'
import { silence } from '../test-tools/silence'
import { UnifiedQueueManager } from '../unified-queue-manager'

// Every run of a test is a start of the program, with a task store of its own.
const running = vi.hoisted(() => ({ store: undefined as unknown }))
vi.mock('../unified-queue-manager', async (original) => ({
  ...(await original<typeof import('../unified-queue-manager')>()),
  getUnifiedQueueManager: () => running.store,
}))

const folder = app.getPath('userData')
const files = ['print-queue.json', 'print-records.json', 'removed-tasks-index.json']
let disk: MemoryDisk
let sawHalfFile: boolean
const DAYS = 24 * 60 * 60 * 1000

beforeEach(() => {
  vi.useFakeTimers()
  sawHalfFile = false
  disk = new MemoryDisk(folder)
  disk.onStep = () => {
    if (findHalfFile()) sawHalfFile = true
    // Others may ask for a reload at any moment; what is not written yet must survive it.
    startedStore().reloadFromFiles()
  }
  silence()
  vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** What any other program that reads at this moment would meet. */
function findHalfFile() {
  return files.find((name) => {
    const stored = disk.files.get(path.join(folder, name))
    try {
      if (stored) JSON.parse(stored.text)
      return false
    } catch {
      return true
    }
  })
}

const startedStore = () => running.store as UnifiedQueueManager

function startStore() {
  const store = new UnifiedQueueManager()
  running.store = store
  return store
}

/** What the program's callers were told. */
interface Promises {
  kept: Set<string>
  gone: Set<string>
}

/** An hour of a shop in short: orders come, are printed and archived, given up, forgotten. */
async function serveCustomers({ kept, gone }: Promises) {
  const store = startStore()
  const handler = new AutoPrintQueueHandlerV2()
  const confirm = async (id: string, change: Promise<unknown>, ids = kept) => {
    kept.delete(id)
    const done = await change.catch(() => false)
    if (done) ids.add(id)
  }
  const order = (id: string, more?: Partial<PrintTask>): PrintTask => ({
    id,
    order_id: id,
    items: [{ order_item_id: id, status: 'completed' }],
    ...more,
  })
  const add = async (id: string) => {
    await confirm(id, store.addTask(order(id)))
    // What is not confirmed is sent again, and confirmed as soon as it is on disk.
    if (!kept.has(id)) void confirm(id, store.whenStored(id))
  }
  const archive = async (id: string) => {
    const task = store.getTask(id)
    if (task) await handler.archiveTaskToRecords({ ...task, status: 'completed' }, 'success')
  }

  await Promise.all([add('a'), add('b'), add('c')])
  const change = store.updateTask('a', { status: 'processing' }).catch(() => {})
  await Promise.all([add('d'), change])
  await archive('a')
  await Promise.all([archive('b'), add('e'), confirm('c', store.removeTask('c'), gone)])

  const createdAt = new Date(Date.now() - 2 * DAYS).toISOString()
  const records = store.getRecords()
  const finished = { ...handler._buildArchiveEntry(order('old'), 'success'), createdAt }
  records.success.push(finished as ArchiveEntry)
  await store.writeRecordsData(records).catch(() => {})
  await new DirectoryListener().cleanupOldRecords()
  await add('f')
  await store.flushAll()
}

async function runWith(fault: Fault, at: number) {
  disk.format({ at, kind: fault })
  const promises: Promises = { kept: new Set(), gone: new Set() }
  void serveCustomers(promises)
  await vi.advanceTimersByTimeAsync(10_000)
  const wasReached = disk.steps >= at

  vi.clearAllTimers()
  disk.restart()
  disk.holdUntil(Date.now() + 5000)
  const store = startStore()
  void store.syncOfflineTasks()
  // The cloud sends the orders of the last minutes again, also those that are printed.
  for (const id of promises.kept) store.addTask({ id }).catch(() => {})
  await vi.advanceTimersByTimeAsync(6000)
  const records = store.getRecords()
  const left = [store.queue, ...RECORD_TYPES.map((type) => records[type])].flat()
  const ids = left.map((entry) => entry.id)
  vi.clearAllTimers()

  const place = `step ${at} ${fault}`
  expect(ids, place).toEqual([...new Set(ids)])
  expect(ids, place).toEqual(expect.arrayContaining([...promises.kept]))
  expect(
    ids.filter((id) => promises.gone.has(id)),
    place,
  ).toEqual([])
  expect(sawHalfFile || findHalfFile(), place).toBeFalsy()
  return { wasReached, ids }
}

test('the shop keeps every order while nothing fails', async () => {
  const { ids } = await runWith('fails', Infinity)
  expect(ids.sort()).toEqual(['a', 'b', 'd', 'e', 'f'])
})

test.each<Fault>(['fails', 'fails from now on', 'is slow', 'loses power'])(
  'no order is lost or doubled when a step of the disk %s',
  async (fault) => {
    let at = 0
    do at++
    while ((await runWith(fault, at)).wasReached)
    expect(at).toBeGreaterThan(20)
  },
)

test('a printed order whose record has aged does not come back', async () => {
  const order = (id: string, archivedAt?: string) => ({ id, archivedAt })
  const [inQueue, inRecords] = files.map((name) => path.join(folder, name)) as [string, string]
  for (let at = 1, isOver = false; !isOver; at++) {
    disk.format({ at, kind: 'loses power' })
    // The last stop came between the two files, and the clock was behind.
    disk.write(inQueue, JSON.stringify({ queue: [order('printed'), order('next')] }))
    const printed = order('printed', new Date(Date.now() - 2 * DAYS).toISOString())
    disk.write(inRecords, JSON.stringify({ success: [printed] }))
    void startStore().archive(order('next'), 'success')
    await vi.advanceTimersByTimeAsync(1000)
    isOver = disk.hasPower
    vi.clearAllTimers()
    disk.restart()
    expect(startStore().getTask('printed'), `step ${at}`).toBeUndefined()
  }
})
