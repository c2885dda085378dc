import path from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import type { ArchiveEntry, RecordsData } from '../../../shared/records/queue-data'
import { getLocalLogger } from '../../base/local-logger'
import { LOG_ACTIONS } from '../../base/log-actions'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { MemoryDisk } from '../../test-tools/memory-disk'
import { silence } from '../../test-tools/silence'

const NOW = Date.parse('2026-03-01T08:00:00.000Z')
const HOUR = 60 * 60 * 1000

let disk: MemoryDisk
let handler: AutoPrintQueueHandlerV2
beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  silence()
  disk = new MemoryDisk(app.getPath('userData'))
  handler = new AutoPrintQueueHandlerV2()
  handler.queueManager?.syncQueueData([])
  handler.queueManager?.syncRecordsData({})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const items = (...states: (string | undefined)[]) =>
  states.map((status) => ({ status }) as OrderItem)
const stored = (name: string) => JSON.parse(disk.read(path.join(app.getPath('userData'), name)))
const queue = (...tasks: PrintTask[]) => handler.queueManager?.syncQueueData(tasks)

async function archive(task: PrintTask, type: 'success' | 'partial' | 'failed') {
  const archived = handler.archiveTaskToRecords(task, type)
  await vi.advanceTimersByTimeAsync(31_000)
  return archived
}

describe('outcome of a task', () => {
  test.each([
    [['completed', 'completed'], 'completed'],
    [['failed', 'failed'], 'failed'],
    [['completed', 'failed'], 'partial_completed'],
    [['completed', 'received'], 'partial_completed'],
    [['received', 'received'], 'partial_completed'],
    [[], 'failed'],
  ])('%j is %s', (states, expected) => {
    expect(handler.determineTaskStatus(items(...states))).toBe(expected)
  })

  test('an item without a status counts in the total only', () => {
    const all = items('completed', 'failed', 'received', 'processing', undefined)
    expect(handler.calculateTaskStats({ items: all })).toEqual({
      totalItems: 5,
      completedItems: 1,
      failedItems: 1,
      pendingItems: 2,
      successRate: 0.2,
    })
  })

  test.each([
    ['x'.repeat(100), 'x'.repeat(100)],
    ['x'.repeat(101), `${'x'.repeat(100)}...`],
    ['', '未知错误'],
  ])('the first failed item tells the error', (error_message, expected) => {
    const all = [
      ...items('completed'),
      { ...items('failed')[0], error_message },
      ...items('failed'),
    ]
    expect(handler.getErrorSummary({ items: all })).toBe(expected)
  })
})

describe('record of a task', () => {
  test('carries what the board, a retry and the printer groups need, in a fixed order', () => {
    const task: PrintTask = {
      id: 't',
      order_id: 4,
      order_sn: 'S4',
      group_id: 9,
      manual_retry_count: 2,
      member_name: 'Li',
      targetPrinter: 'Back',
      target_printer_alias: null,
      cover_pdf_url: 'cover',
      pickup_code: '0042',
      pickup_code_printed: true,
      items: items('failed'),
    }
    const stats = handler.calculateTaskStats(task)
    expect(JSON.stringify(handler._buildArchiveEntry(task, 'failed'))).toBe(
      JSON.stringify({
        id: 't',
        order_id: 4,
        order_sn: 'S4',
        archivedAt: new Date(NOW).toISOString(),
        completedAt: null,
        add_time: null,
        items: task.items,
        stats,
        totalItems: 1,
        printedItems: 0,
        failedItems: 1,
        successRate: 0,
        errorSummary: '未知错误',
        targetPrinter: 'Back',
        target_printer_alias: '',
        printer_type: 1,
        memberName: 'Li',
        is_reprint: false,
        pickup_code_url: 'cover',
        pickup_code_local_path: '',
        pickup_code_printed: true,
        group_id: 9,
        pickup_code: '0042',
        manual_retry_count: 2,
      }),
    )
  })

  test('a photo order has no pickup-code page', () => {
    const page = { pickup_code: '1', pickup_code_url: 'a', pickup_code_local_path: 'b' }
    const task = { id: 't', printer_type: 2, ...page }
    const entry = handler._buildArchiveEntry(task, 'success')
    expect([entry.pickup_code_url, entry.pickup_code_local_path]).toEqual(['', ''])
    expect(entry).not.toHaveProperty('group_id')
    expect(entry).not.toHaveProperty('pickup_code')
  })

  test('records last 24 hours and 1000 entries', () => {
    const aged = (hours?: number) =>
      ({ archivedAt: hours && new Date(NOW - hours * HOUR).toISOString() }) as ArchiveEntry
    const records = {
      success: Array.from({ length: 1001 }, () => aged(1)),
      failed: [aged(-1), aged(23.99), aged(24), aged()],
    } as RecordsData
    handler.cleanupRecords(records)
    expect([records.success.length, records.partial, records.failed.length]).toEqual([1000, [], 2])
  })
})

describe('archiving', () => {
  test('leaves one record with the task, at the front of its list, and tells the page', async () => {
    const send = vi.fn()
    const alive = { isDestroyed: () => false }
    const window = { ...alive, webContents: { ...alive, send } } as unknown as BrowserWindow
    handler.queueManager?.setMainWindow(window)
    queue({ id: 'a' }, { id: 'b' })
    expect(await archive({ id: 'a' }, 'failed')).toBe(true)
    expect(await archive({ id: 'b' }, 'success')).toBe(true)
    expect(await archive({ id: 'a' }, 'success')).toBe(true)
    const records = stored('print-records.json')
    expect(records).toMatchObject({ success: [{ id: 'a' }, { id: 'b' }], partial: [], failed: [] })
    expect(stored('print-queue.json').queue).toEqual([])
    expect(send.mock.calls.slice(0, 2)).toEqual([
      ['auto-print-queue-updated', expect.objectContaining({ queue: [{ id: 'b' }] })],
      ['print-records-updated', expect.objectContaining({ failed: [expect.anything()] })],
    ])
  })

  test('a record that could not be written is no success, and yet not lost', async () => {
    queue({ id: 'a' })
    disk.format({ at: 1, kind: 'fails' })
    const archived = handler.archiveTaskToRecords({ id: 'a' }, 'success')
    await vi.advanceTimersByTimeAsync(900)
    expect(await archived).toBe(false)
    await vi.advanceTimersByTimeAsync(200)
    expect(stored('print-records.json').success).toMatchObject([{ id: 'a' }])
  })

  test('without a task store a queue that stays locked is left for the next start', async () => {
    handler = Object.assign(new AutoPrintQueueHandlerV2(), { queueManager: null })
    disk.write(handler.queueFilePath, '{"queue":[{"id":"a"}]}')
    const release = await handler._queueMutex.acquire()
    expect(await archive({ id: 'a' }, 'success')).toBe(true)
    release()
    expect(stored('print-records.json').success).toMatchObject([{ id: 'a' }])
    expect(handler.readQueueFile(false).queue).toHaveLength(1)
    expect(getLocalLogger().warn).toHaveBeenCalledWith(LOG_ACTIONS.ARCHIVE_WARN, {
      message: expect.stringContaining(
        '归档后出队收尾失败（任务 a，一致性自检将兜底清理）: 获取互斥锁超时',
      ),
    })
  })
})
