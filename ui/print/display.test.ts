import { beforeEach, expect, test, vi } from 'vitest'
import type { OrderItem } from '../../src/shared/records/print-task'
import { convertToPrintJob, type PrintJob } from '../stores/print-job'
import { setUpPage } from '../test-tools/test-page'
import { badgeOf, itemBadgeOf } from './job-states'
import { sheetsOf } from './sheets'
import { useJobDisplay } from './useJobDisplay'

beforeEach(async () => {
  await setUpPage()
  vi.useFakeTimers({ now: new Date('2026-06-11T12:00:00'), toFake: ['Date'] })
  return () => vi.useRealTimers()
})

const display = useJobDisplay()
const job = (more: Partial<PrintJob>): PrintJob => ({ ...convertToPrintJob({ id: '1' }), ...more })
const MINUTE = 60_000
const placedAgo = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString()

test.each([
  [-5, '刚刚', 'normal'],
  [0.9, '刚刚', 'normal'],
  [5.98, '5分钟前', 'normal'],
  [6, '6分钟前', 'warning'],
  [10.98, '10分钟前', 'warning'],
  [11, '11分钟前', 'urgent'],
  [23 * 60 + 59, '23小时前', 'urgent'],
  [30 * 60, '昨天 06:00', 'urgent'],
  [48 * 60, '2天前', 'urgent'],
  [7 * 24 * 60, '6月4日 12:00', 'urgent'],
])('an order placed %d minutes ago: %s, %s', (minutes, label, level) => {
  expect(display.getWaitStatus(job({ add_time: placedAgo(minutes) }))).toEqual({ level, label })
})

test('the time of an order comes in many forms', () => {
  const moment = Date.now() - 20 * MINUTE
  const forms = [moment / 1000, `${moment / 1000}`, moment, `${moment}`, placedAgo(20)]
  for (const add_time of forms) {
    expect(display.formatOrderTime(job({ add_time: add_time as string }))).toBe('20分钟前')
  }
  for (const add_time of [undefined, '', 'soon']) {
    expect(display.getWaitStatus(job({ add_time }))).toEqual({ level: 'normal', label: '' })
  }
})

test.each<[string, OrderItem, Partial<PrintJob>, string]>([
  ['a known code', { error_code: 'printer_disabled', error_message: '别的' }, {}, '打印机未启用'],
  ['an unknown code', { error_code: 'E17', error_message: '卡纸' }, {}, '卡纸'],
  [
    'a shared printer',
    { error_message: '【HP】: 缺纸' },
    { target_printer: '\\\\SERVER\\HP' },
    '【Front-HP】：缺纸',
  ],
  [
    'no alias',
    { error_message: '【HP】：缺纸' },
    { printerName: 'HP', target_printer: 'HP' },
    '【HP】：缺纸',
  ],
  ['nothing after the label', { error_message: '【HP】：' }, {}, '【HP】：'],
  ['a job that did not fail', { error_message: '卡纸' }, { status: 'completed' }, ''],
])('why a job failed: %s', (_, item, more, text) => {
  const failed = job({ status: 'failed', printerName: 'Front', items: [item], ...more })
  expect(display.getJobError(failed)).toBe(text)
})

const items = (...states: OrderItem['status'][]) => states.map((status) => ({ status }))
test.each<[string, Partial<PrintJob>, string, number]>([
  ['waiting', { items: items('completed', 'received', 'received', 'received') }, '1/4', 25],
  ['without items', {}, '0/1', 0],
  ['without items, but pages', { totalPages: 5 }, '0/5', 0],
  ['finished', { status: 'completed', items: items('completed', undefined) }, '2/2', 100],
  [
    'partly printed',
    {
      status: 'completed',
      record: 'partial',
      items: items('completed', 'completed', 'failed', 'failed'),
    },
    '2/4',
    50,
  ],
])('the progress of a job: %s', (_, more, count, width) => {
  expect(display.getProgressCount(job(more))).toBe(count)
  expect(display.getProgressWidth(job(more))).toBe(width)
})

test('an order that the store has marked complete does not look printed', () => {
  const status = 'completed'
  const complete = job({ status, record: 'success', items: items('completed', 'received') })
  expect([
    display.getProgressCount(complete),
    badgeOf(complete).word,
    ...complete.items.map((item) => itemBadgeOf(item, 'failed')?.word),
  ]).toEqual(['1/2', 'print.filterCompleted', 'print.statusCompleted', 'print.terminated'])
  expect(badgeOf({ ...complete, items: items('completed') }).word).toBe('print.statusCompleted')
})

test('how many sheets a document takes', () => {
  const { calcShrinkPages, formatShrink } = display
  expect(calcShrinkPages(10, '4-1', 2)).toBe(5)
  expect(calcShrinkPages('10', '0', 2)).toBe(20)
  expect(calcShrinkPages(undefined, '4-1')).toBe(0)
  expect(['', 0, '0', '2-1', '9-1', '5-1'].map((shrink) => formatShrink(shrink))).toEqual([
    '不缩印',
    '不缩印',
    '不缩印',
    '二合一',
    '九合一',
    '5-1合一',
  ])
  // Once it prints, the number counts sheets already.
  const document = { page_total: 5, shrink: '4-1', copy_num: 2 }
  expect(sheetsOf({ ...document, page_total: 10 })).toBe(5)
  expect(sheetsOf({ ...document, print_started_time: '2026-06-11 12:00' })).toBe(5)
  expect(sheetsOf({ ...document, shrink: '0', print_started_time: '2026-06-11 12:00' })).toBe(10)
})
