import fs from 'node:fs'
import path from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PrintTask } from '../shared/records/print-task'
import type { ArchiveEntry } from '../shared/records/queue-data'
import { getLocalLogger } from './base/local-logger'
import { MemoryDisk } from './test-tools/memory-disk'
import { silence } from './test-tools/silence'
import { UnifiedQueueManager } from './unified-queue-manager'

const outbox = vi.hoisted(() => ({ addAbandon: vi.fn(), flushPending: async () => {} }))
vi.mock('./order/order-abandon', () => ({ getOrderAbandon: () => outbox }))

const at = (name: string) => path.join(app.getPath('userData'), name)
const queueFile = at('print-queue.json')
const recordsFile = at('print-records.json')
const NOW = new Date('2026-03-01T08:00:00.000Z')

let disk: MemoryDisk
beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  silence()
  disk = new MemoryDisk(app.getPath('userData'))
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  outbox.addAbandon.mockReset()
})

const stored = (file = queueFile) => JSON.parse(disk.read(file))
const ids = (entries: readonly { id: string }[]) => entries.map((entry) => entry.id)
const record = (id: string) => ({ id, items: [] }) as unknown as ArchiveEntry

/** Runs an operation of the store and the timers that it waits for. */
async function finish<Result>(operation: Promise<Result>): Promise<Result> {
  const outcome = operation.then(
    (result) => () => result,
    (error) => () => {
      throw error
    },
  )
  await vi.advanceTimersByTimeAsync(3000)
  return (await outcome)()
}

async function storeWith(...tasks: PrintTask[]) {
  const store = new UnifiedQueueManager()
  await finish(store.addTasks(tasks))
  return store
}

function openWindow(store: UnifiedQueueManager) {
  const send = vi.fn()
  const alive = { isDestroyed: () => false }
  store.setMainWindow({ ...alive, webContents: { ...alive, send } } as unknown as BrowserWindow)
  return send
}

describe('start', () => {
  test.each([
    ['empty', '', []],
    ['cut short', '{"queue":[{"id":"a"}', []],
    ['full of zeros', '\0'.repeat(30), []],
    ['a bare list', '[{"id":"a"}]', []],
    ['without a list', '{"queue":"a"}', []],
    ['with a hole', '{"queue":[null,{"id":"a"}]}', ['a']],
    ['with items that are no list', '{"queue":[{"id":"a","items":"1.pdf"}]}', ['a']],
  ])('a queue file that is %s is kept, and the program goes on', async (_, text, expected) => {
    disk.write(queueFile, text)
    disk.write(recordsFile, JSON.stringify({ success: [{ id: 'r' }] }))
    const store = new UnifiedQueueManager()
    expect(ids(store.queue)).toEqual(expected)
    expect(store.queue.every(({ items = [] }) => Array.isArray(items))).toBe(true)
    expect(ids(store.getRecords().success)).toEqual(['r'])
    expect(disk.read(`${queueFile}.corrupt-${NOW.getTime()}`)).toBe(text)
    expect(getLocalLogger().error).toHaveBeenCalledTimes(1)
    await finish(store.addTask({ id: 'new' }))
    expect(ids(stored().queue)).toEqual([...expected, 'new'])
  })

  test('a file of an earlier version is taken over and written anew', async () => {
    disk.write(
      queueFile,
      '{"queue":[{"id":"a","status":"pending","items":[{"status":"pending"}]}]}',
    )
    disk.write(recordsFile, '{"success":[],"failed":[{"id":"r","items":[{"status":"pending"}]}]}')
    const store = new UnifiedQueueManager()
    await vi.advanceTimersByTimeAsync(20)
    const items = [{ status: 'received' }]
    expect(store.queue).toEqual([{ id: 'a', status: 'received', items }])
    expect(stored()).toEqual({ queue: store.queue, lastUpdated: '2026-03-01T08:00:00.020Z' })
    expect(stored(recordsFile)).toMatchObject({ partial: [], failed: [{ id: 'r', items }] })
  })

  test('without a data folder the store works in memory, and its writes fail', async () => {
    vi.spyOn(app, 'getPath').mockImplementation(() => {
      throw new Error('no such folder')
    })
    const store = new UnifiedQueueManager()
    await expect(finish(store.addTask({ id: 'a' }))).rejects.toThrow('no data folder')
    expect([ids(store.queue), store.getQueueFilePath(), disk.names()]).toEqual([['a'], null, []])
  })
})

describe('changes', () => {
  test('a task is complete, last in the queue and on disk when it is added', async () => {
    const store = await storeWith({ id: 'a' })
    const task: PrintTask = { id: 'b', order_sn: '7' }
    const added = store.addTask(task)
    expect(task).toEqual({ ...task, status: 'received', createdAt: new Date().toISOString() })
    expect(store.getTask('b')).toBe(task)
    expect(await finish(added)).toEqual({ success: true, taskId: 'b' })
    expect(stored().queue[1]).toEqual(task)
  })

  test('a task that is queued already takes over the new fields in its place', async () => {
    const store = await storeWith({ id: 'a', order_sn: '1', status: 'failed' }, { id: 'b' })
    const { createdAt } = store.queue[0] ?? {}
    await finish(store.addTask({ id: 'a', order_sn: '2', status: undefined }))
    expect(stored().queue[0]).toEqual({ id: 'a', order_sn: '2', createdAt })
    expect(await finish(store.updateTask('b', { items: [] }))).toEqual({ success: true })
    expect(store.getTask('b')).toMatchObject({ status: 'received', items: [] })
    const missing = { success: false, error: '任务不存在' }
    expect(await finish(store.updateTask('c', {}))).toEqual(missing)
    expect(await finish(store.removeTask('c'))).toEqual(missing)
  })

  test('a reload takes over what others wrote, and nothing else', async () => {
    const store = await storeWith({ id: 'a' })
    const [inPrint] = store.queue
    if (inPrint) inPrint.status = 'processing'
    store.reloadFromFiles()
    expect(store.queue[0]).toBe(inPrint)
    const added = store.addTask({ id: 'b' })
    disk.write(queueFile, '{"queue":[]}')
    store.reloadFromFiles()
    await finish(added)
    expect(stored().queue).toMatchObject([{ id: 'a', status: 'processing' }, { id: 'b' }])
    disk.write(queueFile, '{"queue":[{"id":"c"}]}')
    store.reloadFromFiles()
    expect(store.queue).toEqual([{ id: 'c' }])
  })

  test('a file that others have damaged is written anew from memory', async () => {
    const store = await storeWith({ id: 'a' })
    disk.write(queueFile, '{"queue":[')
    store.reloadFromFiles()
    await vi.advanceTimersByTimeAsync(20)
    expect(ids(stored().queue)).toEqual(['a'])
  })

  test('a thousand new tasks share a few writes', async () => {
    const store = new UnifiedQueueManager()
    const added = Array.from({ length: 1000 }, (_, id) => store.addTask({ id: String(id) }))
    await finish(Promise.all(added))
    expect(disk.steps).toBe(5)
    expect(stored().queue).toHaveLength(1000)
  })

  test('the cloud learns of an order that is given up, but not of one that had ended', async () => {
    const order = { order_id: 5, order_no: 'N5' }
    const store = await storeWith(
      { id: 'waiting', ...order, order_sn: 'S5', target_printer_alias: 'Front' },
      { id: 'failed', ...order, status: 'failed' },
      { id: 'quiet' },
      { id: 'printing', status: 'processing' },
    )
    for (const id of ['waiting', 'failed']) await finish(store.removeTask(id))
    await finish(store.removeTask('quiet', { skipAbandon: true }))
    expect(await finish(store.removeTask('printing'))).toEqual({
      success: false,
      reason: 'task_processing',
      error: '任务正在打印中，无法删除',
    })
    expect(ids(stored().queue)).toEqual(['printing'])
    expect(outbox.addAbandon.mock.calls).toEqual([[5, 'manual_remove', 'S5']])
    expect(stored(at('removed-tasks-index.json'))).toEqual([
      { order_id: 5, order_sn: 'S5', target_printer: 'Front' },
      { order_id: 5, order_sn: 'N5', target_printer: '' },
      { order_sn: '', target_printer: '' },
    ])
  })

  test('the index of removed tasks keeps the last 200', async () => {
    disk.write(at('removed-tasks-index.json'), '{"broken')
    const tasks = Array.from({ length: 201 }, (_, index) => ({ id: `${index}`, order_sn: index }))
    const store = await storeWith(...tasks)
    await finish(Promise.all(tasks.map(({ id }) => store.removeTask(id))))
    const index = stored(at('removed-tasks-index.json'))
    expect([index.length, index[0].order_sn]).toEqual([200, 1])
  })

  test('records are removed and cleared list by list', async () => {
    const store = new UnifiedQueueManager()
    const lists = { success: [record('a')], partial: [record('b')], failed: [record('c')] }
    await finish(store.writeRecordsData(lists))
    expect(await finish(store.removeFromRecords('c', 'failed'))).toBe(true)
    expect(await finish(store.removeFromRecords('c', 'failed'))).toBe(false)
    expect(await finish(store.removeFromRecords('a', 'lastUpdated' as 'failed'))).toBe(false)
    await finish(store.clearRecords('partial'))
    expect(stored(recordsFile)).toMatchObject({ success: [{ id: 'a' }], partial: [], failed: [] })
    await finish(store.clearRecords())
    expect(stored(recordsFile).success).toEqual([])
  })
})

describe('another program holds the files at the start', () => {
  const queue = [{ id: 'old', status: 'processing', order_sn: 'S' }, { id: 'done' }]
  beforeEach(() => {
    vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
    disk.write(queueFile, JSON.stringify({ queue }))
    disk.write(recordsFile, '{"success":[{"id":"done"}]}')
  })

  test('the recovery waits for them, and until then no new order is accepted', async () => {
    disk.holdUntil(Date.now() + 29_000, recordsFile)
    const store = new UnifiedQueueManager()
    const recovered = store.syncOfflineTasks()
    await expect(store.addTask({ id: 'new' })).rejects.toThrow('holds the stored orders')
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await recovered).toMatchObject({ success: true, resetTasksInfo: [{ id: 'old' }] })
    await finish(store.addTask({ id: 'new' }))
    expect(ids(stored().queue)).toEqual(['old', 'new'])
  })

  test('after 30 s the start goes on, and what is read later is recovered then', async () => {
    disk.holdUntil(Date.now() + 60_000)
    const store = new UnifiedQueueManager()
    const recovered = store.syncOfflineTasks()
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await recovered).toMatchObject({ success: false })
    await vi.advanceTimersByTimeAsync(31_000)
    expect(store.queue).toEqual([{ ...queue[0], status: 'received', wasProcessing: true }])
    expect(await store.syncOfflineTasks()).toMatchObject({
      processingReset: 0,
      resetTasksInfo: [{ id: 'old' }],
    })
  })

  test('after 5 minutes a file that still cannot be read is set aside', async () => {
    const read = vi.spyOn(disk, 'read').mockImplementation(() => {
      throw Object.assign(new Error('EIO'), { code: 'EIO' })
    })
    const store = new UnifiedQueueManager()
    await vi.advanceTimersByTimeAsync(299_000)
    await expect(store.addTask({ id: 'new' })).rejects.toThrow()
    await vi.advanceTimersByTimeAsync(2000)
    read.mockRestore()
    await finish(store.addTask({ id: 'new' }))
    const aside = disk.names().filter((name) => name.includes('.corrupt-'))
    expect([ids(stored().queue), aside.length]).toEqual([['new'], 2])
  })

  test('a store that starts empty forgets what nobody has read', async () => {
    disk.holdUntil(Date.now() + 4000)
    const store = new UnifiedQueueManager()
    await expect(finish(store.startEmpty())).rejects.toThrow('EBUSY')
    await vi.advanceTimersByTimeAsync(10_000)
    expect([stored().queue, stored(recordsFile).success]).toEqual([[], []])
    expect([store.queue, (await store.syncOfflineTasks()).success]).toEqual([[], true])
  })

  test('what prints while everything is forgotten leaves no record, unless it comes again', async () => {
    const store = new UnifiedQueueManager()
    await finish(store.addTask({ id: 'old' }))
    await finish(store.startEmpty())
    await finish(store.archive({ id: 'old' }, 'success'))
    expect(store.getRecords().success).toEqual([])
    await finish(store.addTask({ id: 'old' }))
    await finish(store.archive({ id: 'old' }, 'success'))
    expect(ids(store.getRecords().success)).toEqual(['old'])
  })
})

describe('a write that fails', () => {
  const failOnce = () => disk.format({ at: 1, kind: 'fails' })

  test('fails its callers, and is made up for by the end of the program', async () => {
    const store = new UnifiedQueueManager()
    failOnce()
    const added = store.addTask({ id: 'a' })
    const refused = expect(added).rejects.toThrow('ENOSPC')
    await vi.advanceTimersByTimeAsync(20)
    await refused
    expect([disk.names(), store.isStored('a')]).toEqual([[], false])
    store.reloadFromFiles()
    await store.flushAll()
    expect([ids(stored().queue), store.isStored('a')]).toEqual([['a'], true])
  })

  test('is tried again after 1, 5 and 30 s and then every 5 minutes', async () => {
    const store = new UnifiedQueueManager()
    disk.format({ at: 1, kind: 'fails from now on' })
    store.addTask({ id: 'a' }).catch(() => {})
    const tries: number[] = []
    for (const pause of [20, 1000, 5000, 30_000, 300_000, 300_000]) {
      await vi.advanceTimersByTimeAsync(pause - 1)
      tries.push(disk.steps)
      await vi.advanceTimersByTimeAsync(1)
    }
    expect([...tries, disk.steps]).toEqual([0, 1, 2, 3, 4, 5, 6])
  })

  test('a repeated order is confirmed when it is on disk, not before', async () => {
    const store = new UnifiedQueueManager()
    disk.format({ at: 1, kind: 'fails' }, { at: 2, kind: 'fails' })
    store.addTask({ id: 'a' }).catch(() => {})
    await vi.advanceTimersByTimeAsync(20)
    const confirmed = vi.fn()
    void store.whenStored('a').then(confirmed)
    expect(await store.whenStored('unknown')).toBe(false)
    await vi.advanceTimersByTimeAsync(1000)
    expect([confirmed.mock.calls, disk.names()]).toEqual([[], []])
    await vi.advanceTimersByTimeAsync(100)
    expect([confirmed.mock.calls, ids(stored().queue)]).toEqual([[[true]], ['a']])
  })

  test('the end of the program waits for a slow write, and writes again when that fails', async () => {
    const store = new UnifiedQueueManager()
    store.addTask({ id: 'a' }).catch(() => {})
    vi.spyOn(fs.promises, 'writeFile').mockImplementationOnce(async () => {
      await new Promise((resolve) => setTimeout(resolve, 20_000))
      throw new Error('EIO')
    })
    await vi.advanceTimersByTimeAsync(20)
    const flushed = store.flushAll()
    await vi.advanceTimersByTimeAsync(20_000)
    await flushed
    expect(ids(stored().queue)).toEqual(['a'])
  })

  test('a virus scanner that holds the file for half a second costs time only', async () => {
    const store = await storeWith({ id: 'a' })
    disk.holdUntil(Date.now() + 500)
    const added = store.addTask({ id: 'b' })
    await vi.advanceTimersByTimeAsync(400)
    expect(ids(stored().queue)).toEqual(['a'])
    await finish(added)
    expect(ids(stored().queue)).toEqual(['a', 'b'])
  })
})

describe('pushes', () => {
  test('the page gets the state of the moment, at once and then at most every 150 ms', async () => {
    const store = new UnifiedQueueManager()
    store.notifyQueueUpdate()
    const send = openWindow(store)
    for (const id of ['a', 'b', 'c']) {
      store.syncQueueData([...store.queue, { id }])
      store.notifyQueueUpdate()
    }
    expect(send.mock.calls.map(([channel, data]) => [channel, ids(data.queue)])).toEqual([
      ['auto-print-queue-updated', ['a']],
    ])
    await vi.advanceTimersByTimeAsync(1000)
    expect(send).toHaveBeenCalledTimes(2)
    expect(ids(send.mock.lastCall?.[1].queue)).toEqual(['a', 'b', 'c'])
    store.notifyRecordsUpdate()
    expect(send).toHaveBeenLastCalledWith('print-records-updated', store.getRecords())
  })
})

describe('moves', () => {
  test('a task leaves the queue for the records and comes back, and the page sees it in one list', async () => {
    const store = await storeWith({ id: 'a', order_sn: '1' }, { id: 'b' })
    const send = openWindow(store)
    const seen = () => {
      const sent = new Map(send.mock.calls.map(([channel, data]) => [channel, data]))
      return [
        ids(sent.get('auto-print-queue-updated').queue),
        ids(sent.get('print-records-updated').failed),
      ]
    }
    const task = store.getTask('a') as PrintTask
    const archived = store.archive({ ...task, items: [] }, 'failed')
    expect([ids(store.queue), ids(store.getRecords().failed)]).toEqual([['b'], ['a']])
    expect(seen()).toEqual([['b'], ['a']])
    await finish(archived)
    const { archivedAt } = stored(recordsFile).failed[0]
    expect([ids(stored().queue), archivedAt]).toEqual([
      ['b'],
      new Date(NOW.getTime() + 3000).toISOString(),
    ])

    expect(await store.requeue('a', 'success', {})).toBeNull()
    const requeued = store.requeue('a', 'failed', { status: 'received', retryCount: 1 })
    const back = { ...task, items: [], archivedAt, retryCount: 1 }
    expect([store.queue[1], store.getRecords().failed]).toEqual([back, []])
    expect(await finish(requeued)).toBe(store.queue[1])
    expect(seen()).toEqual([['b', 'a'], []])
    expect([stored().queue[1], stored(recordsFile).failed]).toEqual([back, []])
  })

  test('many moves share one write; the last one stands first', async () => {
    const tasks = Array.from({ length: 50 }, (_, index) => ({ id: `${index}` }))
    const store = await storeWith(...tasks)
    const before = disk.steps
    await finish(store.archiveAll(tasks.map((entry) => ({ entry, list: 'partial' }))))
    expect([stored(recordsFile).partial[0].id, stored().queue]).toEqual(['49', []])
    // One write of the records, one of the queue.
    expect(disk.steps - before).toBe(10)
  })

  test('a failed write undoes nothing, and the file keeps the task until its record is on disk', async () => {
    const store = await storeWith({ id: 'a' }, { id: 'b' })
    disk.restart({ at: 1, kind: 'fails' })
    const archived = store.archive({ id: 'a' }, 'success')
    const refused = expect(archived).rejects.toThrow('ENOSPC')
    await vi.advanceTimersByTimeAsync(20)
    await refused
    const changed = store.updateTask('b', { status: 'processing' })
    await vi.advanceTimersByTimeAsync(20)
    await changed
    expect([ids(store.queue), ids(stored().queue)]).toEqual([['b'], ['a', 'b']])
    await vi.advanceTimersByTimeAsync(1100)
    expect([ids(stored().queue), ids(stored(recordsFile).success)]).toEqual([['b'], ['a']])
  })
})

describe('recovery', () => {
  test('interrupted tasks wait again; one that was archived before the stop leaves quietly', async () => {
    const queue = [
      { id: 'a', status: 'processing', order_sn: 'S', orderNo: 'N' },
      { id: 'b', status: 'received' },
      { id: 'done', status: 'processing' },
    ]
    disk.write(queueFile, JSON.stringify({ queue }))
    disk.write(recordsFile, JSON.stringify({ success: [{ id: 'done' }] }))
    const store = new UnifiedQueueManager()
    expect(await finish(store.syncOfflineTasks())).toEqual({
      success: true,
      processingReset: 1,
      resetTasksInfo: [{ id: 'a', orderNo: 'N', orderSn: 'S' }],
    })
    expect(stored().queue).toEqual([
      { ...queue[0], status: 'received', wasProcessing: true },
      queue[1],
    ])
    expect(outbox.addAbandon).not.toHaveBeenCalled()
    expect(disk.names()).not.toContain('removed-tasks-index.json')
    expect(store.markTaskRecovered('a')).toBe(true)
    expect(store.getTask('a')).not.toHaveProperty('wasProcessing')
  })

  test('a rebuilt window leaves the printing task alone, and asks again what was never answered', async () => {
    const store = await storeWith(
      { id: 'printing', status: 'processing' },
      { id: 'asked', status: 'received', wasProcessing: true, order_sn: 'S' },
      { id: 'stuck', status: 'processing' },
    )
    expect(await finish(store.syncOfflineTasks(({ id }) => id === 'printing'))).toEqual({
      success: true,
      processingReset: 1,
      resetTasksInfo: [
        { id: 'asked', orderNo: 'S', orderSn: 'S' },
        { id: 'stuck', orderNo: '', orderSn: '' },
      ],
    })
    expect(store.getTask('printing')?.status).toBe('processing')
  })

  test('nobody is asked about a task that was printed before the stop', async () => {
    const printed = { id: 'a', status: 'processing', items: [{ status: 'completed' }] } as const
    const half = [{ status: 'completed' }, { status: 'processing' }] as const
    const store = await storeWith(
      { ...printed, items: [...printed.items] },
      {
        ...printed,
        id: 'b',
        items: [...half],
      },
    )
    expect(await finish(store.syncOfflineTasks())).toMatchObject({ resetTasksInfo: [{ id: 'b' }] })
    expect(store.getTask('a')).toMatchObject({ status: 'received', wasProcessing: false })
  })

  test('every 5 minutes tasks that were queued beside their record leave the queue', async () => {
    const store = await storeWith({ id: 'a' })
    await finish(store.writeRecordsData({ failed: [record('done')] }))
    await finish(store.addTask({ id: 'done', status: 'processing' }))
    const send = openWindow(store)
    await vi.advanceTimersByTimeAsync(5 * 60_000)
    expect([ids(store.queue), ids(stored().queue), send.mock.calls.length]).toEqual([
      ['a'],
      ['a'],
      2,
    ])
    store.stopConsistencyCheck()
    await finish(store.addTask({ id: 'done' }))
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    expect(store.queue).toHaveLength(2)
  })

  test('the print board counts a task without a status as waiting', async () => {
    const store = new UnifiedQueueManager()
    store.syncQueueData([
      { id: 'a' },
      { id: 'b', status: 'processing' },
      { id: 'c', status: 'queuing' as 'received' },
    ])
    store.syncRecordsData({ partial: [record('r')] })
    const total = {
      queue: { total: 3, received: 1, processing: 1 },
      records: { success: 0, partial: 1, failed: 0 },
      total: 4,
    }
    const { received, partialCompleted, ...rest } = store.getFullStatus()
    expect([ids(received), ids(partialCompleted)]).toEqual([['a', 'b'], ['r']])
    expect(rest).toEqual({ completed: [], failed: [], total })
    expect(ids(store.getTasksToRecover())).toEqual(['b'])
  })
})
