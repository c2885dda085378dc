/*
 * Plays whole program starts over real folders: the update backup is restored, a new queue manager
 * loads it, and the orders of the folder that had to make way are taken over. The tests compare
 * the ids that end up in the queue and among the failed records, over one start or two, with the
 * disk failing at chosen points.
 */
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { silence } from '../../modules/test-tools/silence'
import { UnifiedQueueManager } from '../../modules/unified-queue-manager'
import type { PrintTask } from '../../shared/records/print-task'
import { takeOverOrdersAside } from './orders-aside'
import { restoreUpdateBackupDataAsync } from './update-backup'

const own = app.getPath('userData')
const order = (id: string, more: Partial<PrintTask> = {}) => ({ id, order_id: id, ...more })

function write(folder: string, queue: PrintTask[], failed: PrintTask[] = []) {
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'print-queue.json'), JSON.stringify({ queue }))
  fs.writeFileSync(path.join(folder, 'print-records.json'), JSON.stringify({ failed }))
}

let store: UnifiedQueueManager
/**
 * Keeps the order of a real start: the restore must come before the store is made, which would
 * otherwise load the folder about to be moved. Flushing lets the next start find everything on
 * disk. Returns the sorted ids of the queue, then of the failed records.
 */
async function startProgram() {
  await restoreUpdateBackupDataAsync()
  store = new UnifiedQueueManager()
  await takeOverOrdersAside(store)
  await store.flushAll()
  store.stopConsistencyCheck()
  return [store.queue, store.getRecords().failed].map((list) => list.map(({ id }) => id).sort())
}

beforeEach(() => {
  silence()
  // The parent goes, since the backup and the folder moved aside lie next to the data folder.
  fs.rmSync(path.dirname(own), { recursive: true, force: true })
})
afterEach(() => vi.restoreAllMocks())

/** A day's work in the folder that stood there while something held the moved data. */
function layOutDay() {
  // 'sent twice' has its own id but the order number of 'old', so it is dropped; 'reprint' shares
  // a number too, yet stays because it is a reprint. 'came back' is both queued and failed, and
  // the queue, with the later time, is expected to win.
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()
  const printed = { archivedAt: minutesAgo(60) }
  write(`${own}.update-backup`, [order('both'), order('old')], [order('was reprinted', printed)])
  write(
    own,
    [
      order('new', { status: 'processing' }),
      order('both'),
      order('sent twice', { order_id: 'old' }),
      order('reprint', { order_id: 'was reprinted', is_reprint: true }),
      order('came back', { archivedAt: minutesAgo(30) }),
    ],
    [order('failed', printed), order('came back', printed)],
  )
}

test('the orders of the day join the old ones, once', async () => {
  layOutDay()
  const orders = [
    ['both', 'came back', 'new', 'old', 'reprint'],
    ['failed', 'was reprinted'],
  ]
  expect(await startProgram()).toEqual(orders)
  // Neither the backup nor the folder moved aside may be left.
  expect(fs.readdirSync(path.dirname(own))).toEqual([path.basename(own)])
  expect(await startProgram()).toEqual(orders)
})

test('a folder that cannot be removed does not bring its orders back', async () => {
  layOutDay()
  const remove = fs.promises.rm
  vi.spyOn(fs.promises, 'rm').mockImplementation(async (file, options) => {
    // Only the folder itself resists; other removals go through to the real function.
    if (String(file).endsWith('.update-tmp')) throw new Error('EBUSY')
    await remove(file, options)
  })
  await startProgram()
  // Empties the queue, so any order seen after the next start could only come from the folder left
  // behind.
  await store.writeQueueData({})
  await store.flushAll()
  expect((await startProgram())[0]).toEqual([])
})

test('orders that the disk does not take stay where they are', async () => {
  layOutDay()
  // Rejects once only, so the second start below can complete the takeover.
  vi.spyOn(UnifiedQueueManager.prototype, 'archiveAll').mockRejectedValueOnce(new Error('ENOSPC'))
  await startProgram()
  expect(fs.existsSync(`${own}.update-tmp/print-queue.json`)).toBe(true)
  expect((await startProgram())[1]).toEqual(['failed', 'was reprinted'])
})
