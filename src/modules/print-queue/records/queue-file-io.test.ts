/*
 * Checks reading and writing of the whole queue and records files, with real files in the user
 * data folder. The first group runs with the task store and looks at the filtered view and at what
 * is in memory before the file is written. The second sets the store to null, so the handler works
 * on the files itself: merging, damaged files, failed writes, the cache and the sorting of older
 * records. Both files are removed before each test, since leftover content would be merged into
 * the next write.
 */
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../../shared/records/print-task'
import type { RecordsData } from '../../../shared/records/queue-data'
import { getLocalLogger } from '../../base/local-logger'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { silence } from '../../test-tools/silence'

const folder = app.getPath('userData')
const queueFile = path.join(folder, 'print-queue.json')
const recordsFile = path.join(folder, 'print-records.json')

beforeEach(() => {
  silence()
  fs.rmSync(recordsFile, { force: true })
  fs.rmSync(queueFile, { force: true })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const ids = (entries: { id: string }[]) => entries.map((entry) => entry.id)
const stored = (file = queueFile) => JSON.parse(fs.readFileSync(file, 'utf8'))
const queueOf = (...queue: unknown[]) => ({ queue: queue as PrintTask[], lastUpdated: '' })
const itemsOf = (...states: string[]) => states.map((status) => ({ status }))

describe('with the task store', () => {
  test('the filtered view leaves out what is archived, but not the rest of the same order', async () => {
    const handler = new AutoPrintQueueHandlerV2()
    handler.queueManager?.syncQueueData([
      { id: 'a', order_id: 1 },
      { id: 'b', order_id: 1 },
      { id: 'c', status: 'completed' },
    ])
    // With nothing archived the filter does not run at all, so even the completed "c" is still
    // there.
    expect(ids(handler.readQueueFile().queue)).toEqual(['a', 'b', 'c'])
    // The entry without an id must neither break the collecting of archived ids nor hide a task.
    // From now on "a" goes as archived and "c" as completed, while "b" stays although it shares
    // the order.
    handler.queueManager?.syncRecordsData({ failed: [{ id: 'a', order_id: 1 }, {}] as never })
    expect(ids(handler.readQueueFile().queue)).toEqual(['b'])
    // The filtered read before must not have shortened the queue in the store.
    expect(ids(handler.readQueueFile(false).queue)).toEqual(['a', 'b', 'c'])
    const written = handler.writeQueueFile(queueOf({ id: 'b' }))
    // Read before the promise is awaited: memory has to hold the new queue at once, the file only
    // afterwards.
    expect(ids(handler.readQueueFile().queue)).toEqual(['b'])
    await written
    expect(ids(stored().queue)).toEqual(['b'])
  })

  test('the whole queue goes to the store of the order-server client', () => {
    const handler = new AutoPrintQueueHandlerV2()
    const queueManager = { syncQueueData: vi.fn() }
    // No client is set yet, so this call must pass quietly and leave no trace in the calls below.
    handler.syncAllToMemoryQueue([])
    handler.setWebSocketClient({ queueManager, printQueue: [] } as never)
    handler.syncAllToMemoryQueue([{ id: 'a' }])
    expect(queueManager.syncQueueData.mock.calls).toEqual([[[{ id: 'a' }]]])
  })
})

describe('without a task store', () => {
  let handler: AutoPrintQueueHandlerV2
  beforeEach(() => {
    // With null here every read and write takes the path through the files.
    handler = Object.assign(new AutoPrintQueueHandlerV2(), { queueManager: null })
  })

  test('a write keeps the tasks that came into the file meanwhile', async () => {
    fs.writeFileSync(recordsFile, '{"success":[{"id":"archived"},{"id":"ended"}],"failed":[]}')
    // These survive: a missing status counts as received, "partial_completed" is no ended state
    // for the merge, and "interrupted" and "failed" are neither archived nor, in the first case,
    // in print.
    const kept = [
      { id: 'new' },
      { id: 'odd', status: 'partial_completed' },
      { id: 'interrupted', status: 'processing' },
      { id: 'failed', status: 'failed' },
    ]
    // These are dropped from the merge: the first two because their ids are in the records, the
    // last because a printer is working on it.
    const gone = [
      { id: 'archived', status: 'processing' },
      { id: 'ended', status: 'completed' },
      { id: 'in print', status: 'processing' },
    ]
    fs.writeFileSync(queueFile, JSON.stringify(queueOf({ id: 'a' }, ...gone, ...kept)))
    handler.currentlyPrintingTasks.set('Front', { id: 'in print' })
    expect(await handler.writeQueueFile(queueOf({ id: 'a' }))).toEqual({ success: true })
    expect(ids(stored().queue)).toEqual(['a', ...ids(kept)])
  })

  test('a damaged file reads as empty, and is kept when it is replaced', async () => {
    fs.writeFileSync(queueFile, '{"queue":')
    // This is valid JSON but holds no lists, so it passes the parser and fails only when its
    // entries are sorted.
    fs.writeFileSync(recordsFile, '{"success":5}')
    expect(handler.readQueueFile().queue).toEqual([])
    expect(handler.readRecordsFile()).toMatchObject({ success: [], partial: [], failed: [] })
    // Reading alone must leave the damaged file in place; it is set aside only when a write is
    // about to replace it.
    expect(fs.readFileSync(queueFile, 'utf8')).toBe('{"queue":')
    await handler.writeQueueFile(queueOf({ id: 'a' }))
    await handler.writeRecordsFile(handler.readRecordsFile())
    const aside = fs.readdirSync(folder).filter((name) => name.includes('.corrupt-'))
    const texts = aside.map((name) => fs.readFileSync(path.join(folder, name), 'utf8'))
    expect(texts.sort()).toEqual(['{"queue":', '{"success":5}'])
    expect(getLocalLogger().error).toHaveBeenCalled()
  })

  test('a write that fails does not hold up the next', async () => {
    const refused = vi.spyOn(fs, 'writeFileSync').mockImplementationOnce(() => {
      throw new Error('ENOSPC')
    })
    const first = handler.writeQueueFile(queueOf({ id: 'a' }))
    // Asked for before the first promise is awaited. The first write has already failed by then,
    // and its "a" never reached the file, so only "b" is found there.
    const second = handler.writeQueueFile(queueOf({ id: 'b' }))
    await expect(first).rejects.toThrow('ENOSPC')
    await second
    refused.mockRestore()
    expect(ids(stored().queue)).toEqual(['b'])
  })

  test('the records are read again after 30 s, or when the file is newer', async () => {
    vi.useFakeTimers()
    const write = (id: string, mtime: number) => {
      // The entries have no items, so sorting changes nothing and does not rewrite the file, which
      // would spoil the modification time set below.
      fs.writeFileSync(recordsFile, JSON.stringify({ success: [{ id }], failed: [] }))
      fs.utimesSync(recordsFile, mtime, mtime)
    }
    const read = () => ids(handler.readRecordsFile().success)
    write('a', 1000)
    expect(read()).toEqual(['a'])
    // The same modification time as before, so only the age of the cache can reveal "b". At
    // exactly 30,000 ms the cache still serves, as the age has to be greater; 1 ms later the file
    // is read.
    write('b', 1000)
    vi.advanceTimersByTime(30_000)
    expect(read()).toEqual(['a'])
    vi.advanceTimersByTime(1)
    expect(read()).toEqual(['b'])
    // One second newer on disk, which is enough without any waiting.
    write('c', 1001)
    expect(read()).toEqual(['c'])
    await handler.writeRecordsFile({ ...handler.readRecordsFile(), success: [] })
    // The write has refreshed the cache along with its modification time, so this read must not
    // open the file.
    const parsed = vi.spyOn(fs, 'readFileSync')
    expect(read()).toEqual([])
    expect(parsed).not.toHaveBeenCalled()
  })

  test('records of earlier versions are sorted by the outcome of their items', () => {
    const records = {
      success: [
        { id: 'half', items: itemsOf('completed', 'failed') },
        { id: 'full', items: itemsOf('completed'), stats: {} },
      ],
      failed: [
        { id: 'printed', items: itemsOf('completed') },
        { id: 'mixed', items: itemsOf('failed', 'completed') },
        { id: 'empty', items: [] },
        { id: 'bare' },
        { id: 'open', items: itemsOf('completed', 'received') },
      ],
    }
    fs.writeFileSync(recordsFile, JSON.stringify(records))
    const read = handler.readRecordsFile()
    // Moved entries are added at the end, which gives "printed" after "full" and "mixed" after
    // "half". "open" has no failed item and is not complete, so it stays.
    expect([ids(read.success), ids(read.partial), ids(read.failed)]).toEqual([
      ['full', 'printed'],
      ['half', 'mixed'],
      ['empty', 'bare', 'open'],
    ])
    expect(read.partial[0]).toMatchObject({
      status: 'partial_completed',
      stats: { failedItems: 1 },
    })
    const rewritten: RecordsData = stored(recordsFile)
    expect(rewritten).toEqual(read)
    // On sorted records a second pass finds nothing to change and must not write the file.
    handler.migrateRecordsData(rewritten)
    expect(stored(recordsFile).lastUpdated).toBe(read.lastUpdated)
  })
})
