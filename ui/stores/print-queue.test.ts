import { beforeEach, expect, test, vi } from 'vitest'
import type { PrintTask } from '../../src/shared/records/print-task'
import type { ArchiveEntry, QueueBoard } from '../../src/shared/records/queue-data'
import { setUpPage } from '../test-tools/test-page'
import { convertToPrintJob } from './print-job'
import { usePrintQueueStore } from './print-queue'

let main: Awaited<ReturnType<typeof setUpPage>>['main']
let store: ReturnType<typeof usePrintQueueStore>
beforeEach(async () => {
  ;({ main } = await setUpPage())
  store = usePrintQueueStore()
})

const task = (id: string, status?: PrintTask['status']): PrintTask => ({ id, status })
/**
 * Has no status of its own, because the list that holds it decides. The fixed date keeps the order
 * independent of the clock.
 */
const entry = (id: string, archivedAt = '2026-06-11T09:00:00Z'): ArchiveEntry => ({
  id,
  archivedAt,
})
/**
 * Lists that a test does not name are empty; `success` false makes it a refused snapshot.
 */
const board = (lists: Partial<QueueBoard>, success = true) => ({
  success,
  data: { received: [], completed: [], partialCompleted: [], failed: [], ...lists } as never,
})
/**
 * A job from the queue has no record, so the trim removes the blank that the join leaves at its
 * end.
 */
const shown = () =>
  store.jobs.map(({ id, status, record }) => [id, status, record].join(' ').trim())

test('the snapshot becomes the board, in its order, and says whether the queue runs', async () => {
  const answer = board({
    received: [task('a', 'processing'), task('b'), task('c', 'received')],
    completed: [entry('d')],
    partialCompleted: [entry('e')],
    failed: [entry('f')],
    isPaused: false,
  })
  main.answer('get-all-queue-and-records', () => answer)
  // Not awaited yet, so that `isLoading` can be seen while the answer is under way.
  const loading = store.fetchQueue()
  expect(store.isLoading).toBe(true)
  await loading
  expect(shown()).toEqual([
    'a processing',
    'b received',
    'c received',
    'd completed success',
    'e completed partial',
    'f failed failed',
  ])
  expect([store.isLoading, store.isPaused, store.autoPrintEnabled]).toEqual([false, false, true])

  // A refused snapshot, although it says paused, and a missing one both leave the six jobs and the
  // pause state alone.
  for (const answer of [board({ isPaused: true }, false), undefined]) {
    main.answer('get-all-queue-and-records', () => answer as never)
    await store.fetchQueue()
    expect([store.jobs.length, store.isPaused]).toEqual([6, false])
  }
})

test('of too many finished jobs the newest stay, whichever list they are in', async () => {
  const at = (minute: number) => new Date(Date.UTC(2026, 5, 11) + minute * 60_000).toISOString()
  // Each is a minute older than the one before: c0 stands at minute 1000, c498 at 502.
  const completed = Array.from({ length: 499 }, (_, index) => entry(`c${index}`, at(1000 - index)))
  const load = async (failed: ArchiveEntry[]) => {
    main.answer('get-all-queue-and-records', () => board({ completed, failed }))
    await store.fetchQueue()
    return [store.jobs.length, store.jobs[0]?.id, store.jobs.at(-1)?.id]
  }
  // 499 and 1 make 500, which is within the bound, so nothing is sorted and the newest job stays
  // last.
  expect(await load([entry('new', at(2000))])).toEqual([500, 'c0', 'new'])
  // With 501 the sort sets in. 'soon' is no date and counts as time 0, so that entry is the one to
  // go, and 'new' moves to the front.
  expect(await load([entry('new', at(2000)), entry('undated', 'soon')])).toEqual([
    500,
    'new',
    'c498',
  ])
})

test('an event of the queue keeps the records that it does not bring, and shows each task once', async () => {
  main.answer('get-all-queue-and-records', () =>
    board({
      completed: [entry('done')],
      failed: [entry('again'), entry('failed')],
      isPaused: false,
    }),
  )
  await store.fetchQueue()
  // Without records in the event the finished jobs stay, except 'again', which the queue now
  // holds. The unknown state 'queuing' shows as received.
  store.updateFromEventData({ queue: [task('again', 'received'), task('new', 'queuing')] })
  expect(shown()).toEqual([
    'again received',
    'new received',
    'done completed success',
    'failed failed failed',
  ])
  expect(store.isPaused).toBe(false)
  // Records in the event replace the finished jobs altogether, so 'done' and 'failed' disappear.
  const records = { success: [entry('new')], partial: [entry('part')], failed: [] }
  store.updateFromEventData({ queue: [], records })
  expect(shown()).toEqual(['new completed success', 'part completed partial'])
})

test('a retry leaves the failed jobs at once; a refusal says why and changes nothing', async () => {
  main.answer('get-all-queue-and-records', () => board({ failed: [entry('1'), entry('2')] }))
  await store.fetchQueue()
  await store.retryJob('1')
  expect(shown()).toEqual(['1 received', '2 failed failed'])
  main.answer('retry-all-failed-items', () => ({ success: false, message: '已达上限' }))
  await expect(store.retryJob('2')).rejects.toThrow('已达上限')
  // Job 3 is not on the board and is refused before anything is sent, as the list of sent ids
  // below confirms.
  await expect(store.retryJob('3')).rejects.toThrow('任务不存在')
  // An empty bridge offers no operation at all, which `topJob` must report as a text.
  vi.stubGlobal('appBridge', {})
  await expect(store.topJob('1')).rejects.toThrow('主进程接口不可用')
  expect(shown()).toEqual(['1 received', '2 failed failed'])
  expect(main.sentTo('retry-all-failed-items')).toEqual([['1'], ['2']])
})

test('a deletion names the list that holds the job; a refused one keeps it', async () => {
  const lists = { completed: [entry('a')], partialCompleted: [entry('b')], failed: [entry('c')] }
  main.answer('get-all-queue-and-records', () => board(lists))
  await store.fetchQueue()
  // 'gone' is unknown to the store: it resolves without a request, so three are sent for four
  // calls.
  for (const id of ['a', 'b', 'c', 'gone']) await store.deleteJob(id)
  expect(main.sentTo('delete-queue-task').flat()).toEqual([
    { taskId: 'a', taskType: 'success' },
    { taskId: 'b', taskType: 'partial' },
    { taskId: 'c', taskType: 'failed' },
  ])
  expect(store.jobs).toEqual([])

  await store.fetchQueue()
  // The event arrives while the deletion is still pending and puts c back into the queue. The
  // deletion then removes finished jobs alone, so the returned one must survive.
  main.answer('delete-queue-task', () => {
    store.updateFromEventData({ queue: [task('c')] })
    return { success: true }
  })
  await store.deleteJob('c')
  expect(shown()).toContain('c received')
  await store.fetchQueue()
  // A refusal without a message falls back to its `error` text.
  main.instead('delete-queue-task', { value: { success: false, error: '任务不在记录中' } })
  await expect(store.deleteJob('a')).rejects.toThrow('任务不在记录中')
  // A call that fails outright shows the general text, not the technical one of the failure.
  main.instead('delete-queue-task', { error: "Error invoking remote method 'delete-queue-task'" })
  await expect(store.deleteJob('a')).rejects.toThrow('操作失败，请重试')
  expect(store.jobs).toHaveLength(3)
})

test('a job takes the first name that says something, and its number as a text', () => {
  // `order_id` stands in for the missing id, and empty texts are passed over in favour of the next
  // name.
  const job = convertToPrintJob({
    order_id: 7,
    order_sn: 2606110909226,
    orderNo: '',
    target_printer_alias: '',
    target_printer: 'HP',
    printer_type: 0,
  } as never)
  expect(job).toMatchObject({
    id: 7,
    orderNo: '2606110909226',
    fileName: '未知文件',
    printerName: 'HP',
    printer_type: 0,
    copies: 1,
    status: 'received',
  })
})

test('odd values of one order leave the board as it is, and become texts', async () => {
  // Objects, arrays and null stand where texts belong. `order_sn` cannot be read, so the number
  // comes from `order_no`.
  const odd = {
    id: 7,
    order_sn: { number: 1 },
    order_no: 2606,
    file_name: null,
    target_printer_alias: 80,
    target_printer: ['HP'],
    pickup_code: 4711,
    add_time: {},
    items: [
      null,
      'thesis.pdf',
      { product_name: { zh: '论文' }, error_message: 17, page_range: 3, shrink: null, status: 5 },
    ],
  }
  // The entries null and 'x' are no records and are left out, without taking their neighbours with
  // them.
  const lists = { received: [null, odd], completed: null, failed: [{ ...odd, id: 'f' }, 'x'] }
  main.answer('get-all-queue-and-records', () => board(lists as never))
  await store.fetchQueue()
  expect(shown()).toEqual(['7 received', 'f failed failed'])
  for (const job of store.jobs) {
    expect(job).toMatchObject({ orderNo: '2606', printerName: '80', pickup_code: '4711' })
    expect([job.target_printer, job.add_time]).toEqual([undefined, undefined])
    // `toEqual` ignores undefined fields, so this shows the two that could be read. The items null
    // and 'thesis.pdf' are dropped.
    expect(job.items).toEqual([{ error_message: '17', page_range: '3' }])
  }

  // The same odd order must also pass through an event, beside an undefined task and one whose
  // items are no list.
  store.updateFromEventData({ queue: [odd, undefined, { id: 'b', items: {} }] } as never)
  expect(shown()).toEqual(['7 received', 'b received', 'f failed failed'])
})
