import fs from 'node:fs'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { changeWindowsState } from '../../../sim/windows/state'
import { runCommand } from '../../modules/base/windows-command'
import { findQueueFile } from '../queue-files'
import { register } from './queue'
import { ask, context, openWindow, running } from './test-page'

register(context)
answerInProcess()

// Registration outlasts the single test, so the instances have to be cleared here. Otherwise a
// handler left by one test would answer in the next.
beforeEach(() => {
  Object.assign(running, { window: null, store: null, handler: null, checker: null })
  vi.spyOn(console, 'error').mockReturnValue()
})

/**
 * Expected in full, so these tests depend on the language in force being Chinese.
 */
const notReady = '队列处理器未初始化'

// Start and pause refuse with `message`, the changing operations with `error`. Delete and clear
// have a longer refusal, because it also covers a handler that lacks the operation. The status and
// printer requests don't refuse but answer with neutral values.
test.each<[channel: Parameters<typeof ask>[0], value: unknown, answer: object]>([
  ['start-auto-print-queue', undefined, { success: false, message: notReady }],
  ['pause-auto-print-queue', undefined, { success: false, message: notReady }],
  ['retry-all-failed-items', '1', { success: false, error: notReady }],
  ['retry-partial-failed-items', '1', { success: false, error: notReady }],
  ['move-auto-print-task-to-top', '1', { success: false, error: notReady }],
  ['delete-queue-task', {}, { success: false, error: `${notReady}或不支持删除操作` }],
  ['clear-queue-tasks', {}, { success: false, error: `${notReady}或不支持清空操作` }],
  [
    'get-auto-print-queue-status',
    undefined,
    { isPaused: true, total: 0, received: 0, processing: 0, completed: 0, failed: 0 },
  ],
  ['get-printer-offline-state', undefined, { success: true, data: {} }],
  ['is-printer-offline', 7, { success: true, isOffline: false }],
  ['get-real-printer-list', undefined, []],
])('before the print system has started, %s answers so', async (channel, value, answer) => {
  expect(await ask(channel, value)).toEqual(answer)
})

// The sources are added from the weakest to the strongest without removing the earlier ones, so
// each step shows that the new source wins over those already there.
test('the snapshot takes the best source and counts as that source does', async () => {
  const counts = async () => {
    const { success, data } = await ask('get-all-queue-and-records')
    return [success, data.received.map(({ id }) => id).join(), data.total, data.isPaused]
  }
  const none = { received: 0, completed: 0, partialCompleted: 0, failed: 0, total: 0 }
  expect(await counts()).toEqual([true, '', none, true])

  // Chosen so that the sources differ: the files yield only a and b, while the store also lists c,
  // which has no status. The completed d is in neither list.
  const queue = [
    { id: 'a', status: 'received' },
    { id: 'b', status: 'processing' },
    { id: 'c' },
    { id: 'd', status: 'completed' },
  ]
  // There is no `partial` list on purpose; it has to count as 0.
  const records = { success: [{ id: 'x' }, { id: 'y' }], failed: [{ id: 'z' }] }
  fs.mkdirSync(app.getPath('userData'), { recursive: true })
  fs.writeFileSync(findQueueFile('print-queue.json'), JSON.stringify({ queue }))
  fs.writeFileSync(findQueueFile('print-records.json'), JSON.stringify(records))
  const done = { completed: 2, partialCompleted: 0, failed: 1 }
  expect(await counts()).toEqual([true, 'a,b', { received: 2, ...done, total: 5 }, true])

  // This handler gives no totals, so the board lists q but keeps the zero counts, although the
  // files hold more.
  running.handler = { isPaused: false, getQueueStatusV2: () => ({ received: [{ id: 'q' }] }) }
  expect(await counts()).toEqual([true, 'q', none, false])

  const { getUnifiedQueueManager } = await import('../../modules/unified-queue-manager')
  // The store supplies lists and counts, but the pause state still comes from the handler, hence
  // false at the end. The grand total of 7 is four tasks in the queue plus three records.
  running.store = getUnifiedQueueManager()
  expect(await counts()).toEqual([true, 'a,b,c', { received: 2, ...done, total: 7 }, false])

  // An object without the store's methods makes the first call throw. The error names the missing
  // method, and the page still gets an empty board.
  running.store = {}
  expect(await ask('get-all-queue-and-records')).toEqual({
    success: false,
    error: expect.stringContaining('getFullStatus'),
    data: {
      received: [],
      completed: [],
      partialCompleted: [],
      failed: [],
      total: none,
      isPaused: true,
    },
  })
})

test('pause and resume tell the page what they answer', async () => {
  const paused = {
    success: true,
    message: 'paused',
    processingTasks: [],
    hasProcessingTasks: false,
  }
  const resumed = { success: true, message: 'resumed' }
  running.handler = { pauseQueue: () => paused, resumeQueue: () => resumed }
  expect(await ask('pause-auto-print-queue')).toEqual(paused)
  // Opened after the first pause, which ran without a window and still answered. Only the second
  // pause and the resume are therefore in `sent`.
  const sent = openWindow()
  await ask('pause-auto-print-queue')
  expect(await ask('resume-auto-print-queue')).toEqual(resumed)
  expect(sent).toEqual([
    ['print-queue-paused', paused],
    ['print-queue-resumed', resumed],
  ])
})

test('a changed task is found by its id, and a failure is an answer', async () => {
  // The extra `queue` must not reach the page: the reply below has only `success` and `message`.
  const moveTaskToTop = vi.fn(async (_id: string) => ({ success: true, message: 'ok', queue: [] }))
  running.handler = {
    moveTaskToTop,
    retryAllFailedItems: async () => {
      throw new Error('disk full')
    },
  }
  const move = (task: unknown) => ask('move-auto-print-task-to-top', task)
  expect(await move('5')).toEqual({ success: true, message: 'ok' })
  // An object gives its `taskId`; an empty object, a number and null all end as an empty id
  // instead of an error.
  for (const task of [{ taskId: '6' }, {}, 7, null]) await move(task)
  expect(moveTaskToTop.mock.calls.flat()).toEqual(['5', '6', '', '', ''])
  expect(await ask('retry-all-failed-items', '5')).toEqual({ success: false, error: 'disk full' })
  // Without a value the handler can't take it apart. That happens before the failure wrapper is
  // entered, so the call rejects instead of answering.
  await expect(ask('delete-queue-task')).rejects.toThrow()
})

// Names outside the clearable tabs, and no name at all, widen to `all`.
test.each([
  ['total', 'all'],
  ['received', 'received'],
  ['partial', 'partial'],
  ['queue', 'all'],
  [undefined, 'all'],
])('clearing the tab %s clears %s', async (tab, type) => {
  const reply = { success: true, message: 'cleared', type }
  // The first call succeeds and later ones fail, so that one test covers both outcomes.
  const clearRecords = vi.fn().mockResolvedValueOnce(reply).mockResolvedValue({ success: false })
  running.handler = { clearRecords }
  const sent = openWindow()
  expect(await ask('clear-queue-tasks', { tab })).toEqual(reply)
  expect(await ask('clear-queue-tasks', { tab })).toEqual({ success: false })
  expect(clearRecords).toHaveBeenCalledWith(type)
  // One message for two requests: the failed clearing tells the page nothing.
  expect(sent).toEqual([['print-records-updated', { cleared: true, type }]])
})

test('only printers that print on paper are listed, with the default one marked', async () => {
  const key = 'HKCU\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows'
  // The value holds name, driver and port, parted by commas. Only the name before the first comma
  // has to match a printer.
  const data = '\\\\PC\\照片,winspool,Ne00:'
  // an English Windows, whose own code page lacks the name's characters
  changeWindowsState(thisPc().windows, 'system', (system) => {
    system.codePage = 437
  })
  await runCommand('reg', ['add', key, '/v', 'Device', '/t', 'REG_SZ', '/d', data, '/f'])
  // The fax is recognisable only by its display name, the PDF printer only by its name. The two
  // with an empty display name show that the name has to stand in for it.
  const getPrintersAsync = async () => [
    { name: 'Microsoft Print to PDF', displayName: '' },
    { name: 'HP', displayName: 'HP faxmodem' },
    { name: 'Shop Laser', displayName: '' },
    { name: '\\\\PC\\照片', displayName: '照片机' },
  ]
  openWindow({ webContents: { getPrintersAsync } })
  expect(await ask('get-real-printer-list')).toEqual([
    { name: 'Shop Laser', displayName: 'Shop Laser', isDefault: false },
    { name: '\\\\PC\\照片', displayName: '照片机', isDefault: true },
  ])
  // A failing printer query gives an empty list, not a rejected call.
  openWindow({ webContents: { getPrintersAsync: () => Promise.reject(new Error('spooler')) } })
  expect(await ask('get-real-printer-list')).toEqual([])
})
