/*
 * Checks how failed tasks get back into the queue, through the timed scan and through the recovery
 * of a printer. The tests put records into the failed list, run one of the two ways on the handler
 * and read the outcome from the store's queue as id and retry count. Both ways share the counts
 * kept on the handler, so some tests let a returned task fail again and send it round once more.
 * The last group looks at the timer and its settings instead.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { answerOf, closeQueue, LASER, openQueue, order, record } from '../test-queue'

const HOUR = 60 * 60 * 1000

let desk: ReturnType<typeof openQueue>
beforeEach(() => {
  desk = openQueue()
})
afterEach(closeQueue)

const queued = () => desk.store.queue.map(({ id, retryCount }) => `${id} ${retryCount}`)
const scan = () => answerOf(desk.handler._scanAndRetryFailed())
const revive = () => answerOf(desk.handler._reviveFailedTasksForPrinter(LASER))
/** All that waits fails once more. */
const failAll = () =>
  answerOf(
    desk.store.archiveAll(
      desk.store.queue.map(({ id }) => ({ entry: record(id), list: 'failed' as const })),
    ),
  )

test('a task comes back three times, by the clock and by recoveries together', async () => {
  const { store } = desk
  store.syncRecordsData({ failed: [record('a')] })
  const seen: string[] = []
  // The first three ways raise the count to 1, 2 and 3. After that 3 < 3 is false for the scan and
  // for the recovery alike, so the record stays in the failed list.
  for (const way of [revive, scan, scan, scan, revive]) {
    await way()
    seen.push(queued().join() || 'stays')
    await failAll()
  }
  expect(seen).toEqual(['a 1', 'a 2', 'a 3', 'stays', 'stays'])
})

test('a task that still waits at the next scan begins to count anew', async () => {
  const { store } = desk
  store.syncRecordsData({ failed: [record('a')] })
  await scan()
  // The second scan finds "a" in the queue and not among the failed records, so its count of 1 is
  // dropped. The third scan therefore gives 1 again, not 2.
  await scan()
  await failAll()
  await scan()
  expect(queued()).toEqual(['a 1'])
})

test.each([scan, revive])(
  'of an order that was reprinted since, only the reprint comes back',
  async (way) => {
    const failed = [record('reprint'), record('a', { isReplaced: true })]
    desk.store.syncRecordsData({ failed })
    await way()
    expect(queued()).toEqual(['reprint 1'])
  },
)

test('it waits behind the new orders, in a paused queue too', async () => {
  const { store, handler } = desk
  const run = vi.spyOn(handler, 'processPrinterQueue')
  store.syncQueueData([order('new')])
  // The old add_time must not carry the returned task past "new".
  store.syncRecordsData({ failed: [record('a', { add_time: 'long ago' })] })
  await scan()
  expect(run).not.toHaveBeenCalled()
  expect((await answerOf(handler.acquireNextTask(LASER)))?.task.id).toBe('new')
  expect(store.getTask('a')).toMatchObject({ status: 'received', isAutoRetry: true })
})

test('a printer that is being watched gets nothing back until it has recovered', async () => {
  const { store, handler } = desk
  const watched = vi.spyOn(handler, '_isAbnormalMonitorActive')
  watched.mockImplementation((name) => name === LASER)
  store.syncRecordsData({ failed: [record('a'), record('b', { targetPrinter: 'other' })] })
  await scan()
  expect(queued()).toEqual(['b 1'])
  // The scan passed "a" over without counting it, so the recovery gives it retry count 1. Reviving
  // does not ask whether the printer is watched.
  expect(await revive()).toBe(1)
  expect(store.getTask('a')).toMatchObject({ retryCount: 1, revived_by: 'monitor_restore' })
})

test.each([25, -25])(
  'a clock that is set by %d hours takes no order that waits for its printer',
  async (hours) => {
    const { store } = desk
    await answerOf(store.archive(record('a'), 'failed'))
    vi.setSystemTime(Date.now() + hours * HOUR)
    // "b" has no item that failed for the printer and cannot be revived, so the 1 below can only
    // be "a".
    await answerOf(store.archive(record('b', { items: [] }), 'failed'))
    expect(await revive()).toBe(1)
    // A day later on whatever clock it is too late.
    await failAll()
    vi.advanceTimersByTime(51 * HOUR)
    // "a" has used one of its three returns, so the 0 comes from its age and not from the count.
    expect(await revive()).toBe(0)
  },
)

describe('a recovered printer', () => {
  const fault: OrderItem = { status: 'failed', error_type: 'printer_related' }
  // Apart from the two rows on printer names, the rows vary the items: one printer fault is
  // needed, and a single touched item rules the whole task out. Names are compared exactly, so
  // another case means another printer.
  test.each<[back: boolean, what: string, record: Partial<PrintTask>]>([
    [true, 'nothing was printed', { items: [fault, { status: 'received' }] }],
    [true, 'the older name of its printer', { targetPrinter: null, target_printer: LASER }],
    [false, 'an item has come out', { items: [fault, { status: 'completed' }] }],
    [false, 'an item has begun to print', { items: [{ ...fault, print_started_time: 'then' }] }],
    [false, 'an item has used up its tries', { items: [fault, { ...fault, retry_count: 3 }] }],
    [false, 'its files are bad', { items: [{ status: 'failed', error_type: 'order_related' }] }],
    [false, 'it has no items', { items: undefined }],
    [false, 'its printer is another one', { targetPrinter: LASER.toUpperCase() }],
  ])('gets a task back: %s, when %s', async (isBack, _what, task) => {
    desk.store.syncRecordsData({ failed: [record('a', task)] })
    expect(await revive()).toBe(isBack ? 1 : 0)
    expect(queued()).toEqual(isBack ? ['a 1'] : [])
  })

  test('remembers no task that is gone', async () => {
    const { handler, store } = desk
    store.syncRecordsData({ failed: [record('a')] })
    await revive()
    // Now the id is neither failed nor queued, and the next revival has to drop its count.
    await answerOf(store.removeTask('a'))
    await revive()
    expect(handler._autoRetryCounts.size).toBe(0)
  })
})

describe('the clock', () => {
  test.each([0.5, 2, 999])('comes round every %d hours', (hours) => {
    const { handler } = desk
    // The mock has to give a promise, because the timer's callback chains a catch to the result.
    const scans = vi.spyOn(handler, '_scanAndRetryFailed').mockResolvedValue()
    // Its timer would fire a hundred thousand times meanwhile.
    void handler.onAppWillQuit()
    handler.enableFailedRetry(hours)
    vi.advanceTimersByTime(hours * HOUR - 1)
    expect(scans).not.toHaveBeenCalled()
    // Together with the first step this makes exactly two intervals. For 999 hours one interval is
    // 3,596,400,000 ms, more than the 2,147,483,647 ms that a plain timer can hold.
    vi.advanceTimersByTime(hours * HOUR + 1)
    expect(scans).toHaveBeenCalledTimes(2)
  })

  test('keeps its hours through a pause, and takes two for nonsense', async () => {
    const { handler } = desk
    expect(await handler.retryAllFailedTasks()).toEqual({ success: false, message: '未开启' })
    handler.enableFailedRetry(5)
    expect(await answerOf(handler.retryAllFailedTasks())).toEqual({ success: true })
    handler.pauseFailedRetry()
    expect(handler.getFailedRetryStatus()).toEqual({ enabled: false, intervalHours: 5 })
    expect(handler.failedRetryTimer).toBeNull()
    // Enabling with an unusable number still switches the retry on but leaves the 5 hours alone,
    // whereas configuring with one falls back to 2.
    for (const odd of [0, -1, Number.NaN, Number.POSITIVE_INFINITY]) handler.enableFailedRetry(odd)
    expect(handler.getFailedRetryStatus()).toEqual({ enabled: true, intervalHours: 5 })
    handler.configFailedRetry(0)
    expect(handler.getFailedRetryStatus()).toEqual({ enabled: true, intervalHours: 2 })
  })
})
