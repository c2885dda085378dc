import { beforeEach, expect, test } from 'vitest'
import { convertToPrintJob, type PrintJob } from '../stores/print-job'
import type { StorePrinter } from '../stores/printer'
import { setUpPage } from '../test-tools/test-page'
import { lanesOf } from './job-lanes'
import { placeFor } from './useJobPopover'
import { windowOf } from './window-of-rows'

beforeEach(() => setUpPage())

const job = (id: string, printerName?: string, more: Partial<PrintJob> = {}): PrintJob => ({
  ...convertToPrintJob({ id }),
  printerName,
  ...more,
})

test('one lane a printer, in the order of their first jobs; all that prints is in it', () => {
  const printing = { status: 'processing' } as const
  const printers: StorePrinter[] = [
    { type: 'mobile', name: 'Front', alias: 'Desk', is_active: 0 },
    { type: 'photo', name: 'Front', is_active: true },
  ]
  const lanes = lanesOf(
    [
      job('1', 'Front', printing),
      job('2', 'Desk'),
      job('3', 'Front', printing),
      job('4'),
      job('5', 'Front', { printer_type: 2 }),
    ],
    printers,
    printers.slice(1),
  )
  const ids = (jobs: PrintJob[]) => jobs.map(({ id }) => id).join()
  expect(
    lanes.map(({ printerName, online, activeJob, printingJobs, queueJobs }) =>
      [printerName, online, activeJob?.id, ids(printingJobs), ids(queueJobs)].join(' | '),
    ),
  ).toEqual([
    'Front | true | 1 | 1,3 | 5',
    'Desk | false |  |  | 2',
    '未命名打印机 | true |  |  | 4',
  ])
})

const closed = { index: -1, extra: 0 }
test.each([
  ['at the top', 500, 0, closed, { start: 0, end: 15, above: 0, below: 485 * 98 }],
  ['at the end', 20, 20 * 98 - 600, closed, { start: 5, end: 20, above: 5 * 98, below: 0 }],
  ['without jobs', 0, 0, closed, { start: 0, end: 0, above: 0, below: 0 }],
  [
    'below an open row',
    500,
    98 * 100 + 70,
    { index: 2, extra: 70 },
    { start: 92, end: 115, above: 92 * 98 + 70, below: 385 * 98 },
  ],
])('which rows are rendered %s', (_, count, position, open, expected) => {
  expect(windowOf({ count, position, open, pitch: 98, height: 600 })).toEqual(expected)
})

test('the files of an order stand beside its card, inside the window', () => {
  Object.assign(window, { innerWidth: 1000, innerHeight: 800 })
  const card = (left: number, top: number) => new DOMRect(left, top, 280, 36)
  expect(placeFor(card(300, 100), 2)).toEqual({ left: 300, top: 144, maxHeight: 550 })
  expect(placeFor(card(700, 700), 2)).toEqual({ left: 650, bottom: 108, maxHeight: 550 })
  // Long ones go where there is more room.
  expect(placeFor(card(300, 300), 20)).toEqual({ left: 300, top: 344, maxHeight: 448 })
})
