/*
 * Builds the print queues and finished lists that the main process hands to the board in tests.
 * Small pieces go into larger ones: item and states make documents, task wraps them in an order,
 * entry adds the time of archiving, and snapshot puts the lists into a successful answer. The
 * ready scenes are functions, so relative times are worked out at each call. Snapshot does not
 * count its lists: the totals stay zero unless the caller passes them.
 */
import type { CloudId } from '../../src/shared/records/cloud'
import type { OrderItem, PrintTask } from '../../src/shared/records/print-task'
import type { ArchiveEntry, QueueAndRecordsSnapshot } from '../../src/shared/records/queue-data'

const MINUTE = 60_000
/**
 * Counts back from the clock of the process that builds the data, and writes UTC. Entry uses it
 * twice: with 5 minutes, the order was added five minutes ago and archived four minutes ago.
 */
const agoAsText = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString()

const thesis = '毕业论文_城市慢行系统更新策略研究（最终稿）双面打印.pdf'
const report = 'Q2 consolidated statements – signed and final (3).pdf'
const card = '身份证正反面.jpg'

/**
 * More comes last and wins: the card in a default task keeps 12 pages but gets 3 copies instead of
 * 1.
 */
const item = (product_name: string, more: OrderItem = {}): OrderItem => ({
  product_name,
  page_total: 12,
  copy_num: 1,
  ...more,
})

/** A task as the queue has it. */
export function task(
  order_sn: CloudId,
  printer: string,
  minutes: number,
  more: Partial<PrintTask> = {},
): PrintTask {
  // More is spread last, so it replaces whole fields: items given there take the place of both
  // default documents and are not merged with them. What is derived from order_sn is worked out
  // before that. Order 2606110934052 times 7, modulo 9000, gives pickup code 8364, and order 0
  // gives "0", padded to "4440". The night corner's task passes 0 and then sets order_sn to null,
  // so it keeps the id task-0 and that code.
  return {
    id: `task-${order_sn}`,
    order_sn,
    target_printer: `Installed ${printer}`,
    target_printer_alias: printer,
    add_time: agoAsText(minutes),
    status: 'received',
    pickup_code: `${(Number(order_sn) * 7) % 9000}`.padStart(4, '4'),
    items: [item(thesis), item(card, { copy_num: 3 })],
    ...more,
  }
}

/** A finished task; how its documents ended decides nothing here, the list does. */
export const entry = (
  order_sn: CloudId,
  printer: string,
  minutes: number,
  more: Partial<PrintTask> = {},
): ArchiveEntry => ({
  ...task(order_sn, printer, minutes, more),
  archivedAt: agoAsText(minutes - 1),
})

/**
 * Makes one document per status, and the names go round in threes: completed, completed, failed
 * gives a finished thesis and report and a failed card, while a fourth would be the thesis again.
 * The last fallback is never taken, as the remainder is 0, 1 or 2; it only satisfies the type.
 */
const states = (...list: OrderItem['status'][]) =>
  list.map((status, index) => item([thesis, report, card][index % 3] ?? card, { status }))

/** What the main process answers when the board asks for everything. */
export const snapshot = (lists: Partial<QueueAndRecordsSnapshot['data']> = {}) => ({
  value: {
    success: true,
    data: {
      received: [],
      completed: [],
      partialCompleted: [],
      failed: [],
      total: { received: 0, completed: 0, partialCompleted: 0, failed: 0, total: 0 },
      isPaused: false,
      ...lists,
    },
  },
})

/**
 * Typed as the literal and not as any string, so it fits where status allows only certain words.
 * It marks the order; the documents get their own status through states.
 */
const printing = { status: 'processing' } as const

/** A busy morning: two orders on one printer, one printer switched off, photos, a reprint. */
export const busyMorning = () =>
  snapshot({
    received: [
      task(2606110909226, '二楼彩色打印机', 27),
      task(2606110928330, '二楼彩色打印机', 8, { items: states('received') }),
      task(2606110930871, '前台打印机', 6, {
        ...printing,
        items: states('completed', 'processing'),
      }),
      task(2606110931417, '前台打印机', 4, {
        ...printing,
        items: states('processing', 'received'),
      }),
      task(2606110934052, '前台打印机', 3),
      task(2606110935118, '前台打印机', 2, { is_reprint: true }),
      task(2606110936640, '前台打印机', 0),
      task(2606110933784, '照片打印机', 3, { ...printing, printer_type: 2 }),
      task(2606110934417, '柜台打印机', 2, { ...printing, items: states('processing') }),
      task(0, 'Self-Service Night Corner with a long name', 1, {
        order_sn: null,
        ...{ fileName: thesis },
      }),
    ],
    completed: Array.from({ length: 8 }, (_, index) =>
      entry(2606110900000 + index, ['前台打印机', '柜台打印机'][index % 2] ?? '', 5 + index * 2, {
        items: states(...Array(1 + (index % 3)).fill('completed')),
        is_reprint: index % 9 === 4,
      }),
    ),
    partialCompleted: [
      entry(2606110899999, '前台打印机', 31, {
        items: states('completed', 'completed', 'failed'),
      }),
    ],
    failed: [
      entry(2606110921663, '二楼彩色打印机', 15, {
        items: states('failed', 'completed').map((item) => ({
          ...item,
          error_message: '【Installed 二楼彩色打印机】：打印机缺纸，请添加纸张后重试',
        })),
      }),
      entry(2606110856204, '前台打印机', 40, {
        items: [item(report, { status: 'failed', error_code: 'printer_no_match' })],
      }),
    ],
  })

/** Two printers that cannot go on beside one that prints: a short reason, and a long one without a queue. */
export const standstill = () =>
  snapshot({
    received: [
      task(2606110930871, '前台打印机', 6, {
        ...printing,
        error: '缺纸，请放入纸张',
        items: states('completed', 'processing'),
      }),
      task(2606110934052, '前台打印机', 3),
      task(2606110934417, '柜台打印机', 2, { ...printing, items: states('processing') }),
      task(2606110935118, '二楼彩色打印机', 2, {
        ...printing,
        target_printer: '\\\\DESKTOP-8F3K2QD\\Laser',
        error: '共享打印机的主机"DESKTOP-8F3K2QD"未开机或已断网，打印机无法连接',
        is_reprint: true,
      }),
    ],
  })

/**
 * Fixed times for a scene set at 10:30, with the offset written out so that the machine's time
 * zone does not shift them: '24' is 02:24 UTC. It overrides the add_time that task derives, which
 * is why those calls pass 0 minutes. The finished entries of the same scene still count back from
 * the current time.
 */
const sinceTen = (minute: string) => ({ add_time: `2027-03-01T10:${minute}:00+08:00` })

/** What a stranger understands at a glance, at 10:30: orders print and wait, and one printer lacks paper. */
export const englishShop = () =>
  snapshot({
    received: [
      task(2606110930871, 'Front desk', 0, {
        ...sinceTen('24'),
        ...printing,
        items: states('completed', 'completed', 'processing'),
      }),
      task(2606110934052, 'Front desk', 0, sinceTen('27')),
      task(2606110935118, 'Front desk', 0, { ...sinceTen('28'), is_reprint: true }),
      task(2606110936640, 'Front desk', 0, sinceTen('30')),
      task(2606110931417, 'Colour, upstairs', 0, {
        ...sinceTen('25'),
        ...printing,
        error: '缺纸，请放入纸张',
        items: states('completed', 'processing'),
      }),
      task(2606110933203, 'Colour, upstairs', 0, {
        ...sinceTen('26'),
        items: states('received'),
      }),
      task(2606110934417, 'Photo corner', 0, {
        ...sinceTen('28'),
        ...printing,
        printer_type: 2,
        items: states('completed', 'processing'),
      }),
    ],
    completed: Array.from({ length: 38 }, (_, index) =>
      entry(2606110900000 + index, 'Front desk', 9 + index),
    ),
  })
