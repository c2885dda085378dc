import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OrderLocalizer } from '../modules/order/order-localizer'
import { buildOrderItems, buildQueueItem } from '../modules/order/print-task-builder'
import { silence } from '../modules/test-tools/silence'
import type { OrderData, OrderMessage } from '../shared/records/order-data'
import { downloadOrderFiles, localizeOrder, notifyNewOrder } from './order-files'

const SAVE = '/downloads'
const localizer = new OrderLocalizer()
let arrived: string[]
let failing: string[]

beforeEach(() => {
  silence()
  arrived = []
  failing = []
})
afterEach(() => vi.restoreAllMocks())

/** What order reception does with a frame, without its network. */
async function takeIn(order_data: OrderData, order_id: number | string = 50) {
  const message: OrderMessage = { type: 'new_print_order', order_id, order_data }
  const targetPrinter = order_data.target_printer ?? 'default'
  const orderSn = order_data.order_no ?? order_id
  const files = await downloadOrderFiles({
    message,
    fileSaveDir: SAVE,
    orderSn,
    targetPrinter,
    downloadFile: async ({ url }, _order, _id, target) => {
      if (url && failing.includes(url)) throw new Error('cut off')
      arrived.push(target)
    },
  })
  const { downloadedPickupCodePath, isPhotoPrintOrder } = files
  const order = localizeOrder(message, localizer, downloadedPickupCodePath, isPhotoPrintOrder)
  const place = {
    orderId: order_id,
    fileSaveDir: SAVE,
    orderSn,
    targetPrinter: order.target_printer,
  }
  const items = buildOrderItems(order, place)
  const task = buildQueueItem({ ...place, orderData: order, targetPrinterAlias: '', items })
  return { files, order, items, task }
}

const file = (url: string, more: object = {}) => ({ url, ...more })

test.each<[string, OrderData, (string | number)[]]>([
  [
    'lines and their files',
    {
      items: [{ order_item_id: 2 }, { order_item_id: 1 }],
      files: [
        file('a', { order_item_id: 1, name: '甲.pdf' }),
        file('b', { belong_detail_id: 2, file_name: 'b.pdf' }),
      ],
    },
    [2, 1],
  ],
  [
    'lines that share a file',
    {
      items: [{ order_item_id: 1 }, { order_item_id: 1 }],
      files: [file('a', { order_item_id: 1, name: 'a.pdf' })],
    },
    [1, 1],
  ],
  [
    'lines of one id',
    {
      items: [{ order_item_id: 1 }, { order_item_id: 1 }],
      files: [
        file('a', { order_item_id: 1, name: 'a.pdf' }),
        file('b', { order_item_id: 1, name: 'b.pdf' }),
      ],
    },
    [1, 1],
  ],
  [
    'lines without ids',
    { items: [{}, {}], files: [file('a', { name: 'A.pdf' }), file('b', { name: 'a.PDF' })] },
    [],
  ],
  [
    'files alone',
    { files: [file('a', { order_item_id: 7, file_name: 'a.pdf' }), file('b', { name: 'b.jpg' })] },
    [7, 'default_belong_detail_id'],
  ],
  [
    'files of one name',
    { files: [file('a', { name: 'a.pdf' }), file('b', { name: 'a.pdf' })] },
    [],
  ],
  ['a single file', { file_path: 'http://x/a', file_name: 'a.pdf' }, [50_000]],
  [
    'a single file and lines',
    { items: [{ order_item_id: 4 }], file_path: 'u', file_name: 'a.pdf' },
    [4],
  ],
  ['entries that are no objects', { files: [null, file('a', { name: 'a.pdf' })] as never }, []],
])('each item of an order with %s finds its own file', async (_what, order, ids) => {
  const { items } = await takeIn({ order_no: 'P1', target_printer: '\\\\PC\\Laser 1', ...order })
  const paths = items.map((item) => item.print_url)
  const withFile = items.filter(({ file_url }) => file_url).map((item) => item.print_url)
  expect(arrived.sort()).toEqual(withFile.sort())
  const addresses = order.files?.flatMap((entry) => entry?.url ?? []) ?? []
  expect(items.map(({ file_url }) => file_url)).toEqual(expect.arrayContaining(addresses))
  expect(new Set(paths.map((path) => path?.toLowerCase())).size).toBe(items.length)
  for (const path of paths) expect(path).toMatch(/^\/downloads\/P1_PC_Laser_1\/P1_.*\.(pdf|jpg)$/i)
  if (ids.length) expect(items.map((item) => item.order_item_id)).toEqual(ids)
})

test('an order that names a file, but no address for it, waits for that file', async () => {
  const { items } = await takeIn({ order_no: 'P1', file_name: 'a.pdf' })
  expect(items[0]).toMatchObject({
    file_url: '',
    print_url: '/downloads/P1_default/P1_50000_a.pdf',
  })
})

test('an order becomes a task with all that the shop has to know', async () => {
  vi.useFakeTimers({ now: 1000, toFake: ['Date'] })
  const { task, order } = await takeIn({
    order_no: 'P1',
    group_id: 0,
    nickname: '李同学',
    target_printer: 'Laser',
    status: 'received',
    cover_pdf_url: 'http://cover',
    items: [{ order_item_id: 1, product_name: '文档', product_content: { shrink: 'ehy' } }],
    files: [file('a', { name: 'a.pdf', type: 'pdf', size: 9 })],
  })
  vi.useRealTimers()
  expect(order.localized_status).toBe('待打印')
  expect(task).toMatchObject({
    id: '50_Laser_1000',
    order_id: 50,
    group_id: 0,
    order_sn: 'P1',
    member_name: '李同学',
    printer_type: 1,
    status: 'received',
    add_time: '1970-01-01T00:00:01.000Z',
    pickup_code_url: 'http://cover',
    pickup_code_local_path: '/downloads/P1_Laser/pickup_code.pdf',
    total_items: 1,
    items: [{ product_name: '文档', file_name: 'a.pdf', file_size: 9, shrink: '2-1', copy_num: 1 }],
  })
  expect(arrived).toContain(task.pickup_code_local_path)
})

test('a file that does not come stops the order, a pickup code does not', async () => {
  const order = {
    order_no: 'P1',
    pickup_code_url: 'code',
    files: ['a', 'b', 'c'].map((url) => file(url, { name: `${url}.pdf` })),
  }
  failing = ['b']
  await expect(takeIn(order)).rejects.toThrow('订单 P1 有 1 个打印文件下载失败: b.pdf（cut off）')
  expect(arrived).toHaveLength(3)
  failing = ['code']
  const { files, task } = await takeIn(order)
  expect(files).toEqual({
    hasFileToDownload: true,
    downloadedPickupCodePath: '',
    isPhotoPrintOrder: false,
  })
  expect(task.pickup_code_local_path).toBe('/downloads/P1_default/pickup_code.pdf')
})

test('a photo order has no pickup code', async () => {
  const { task, order } = await takeIn({
    pickup_code_url: 'code',
    items: [{ order_item_id: 1, product_type: 2 }],
    files: [file('a', { name: 'a.png' })],
  })
  expect(arrived).toHaveLength(1)
  expect([order.pickup_code_url, task.pickup_code_url, task.pickup_code_local_path]).toEqual([
    '',
    '',
    '',
  ])
})

test('an order that cannot pop up is told to the page', () => {
  const safeSendToRenderer = vi.fn()
  const showNewOrderNotification = vi.fn(() => {
    throw new Error('no window')
  })
  notifyNewOrder({
    floatingNotification: { showNewOrderNotification },
    safeSendToRenderer,
    orderId: 5,
    localizedOrderData: { id: 6, order_no: 'P1' },
  })
  expect(showNewOrderNotification).toHaveBeenCalledOnce()
  expect(safeSendToRenderer).toHaveBeenCalledWith('show-new-order-notification', {
    id: 6,
    order_no: 'P1',
    receivedAt: expect.any(Number),
  })
})
