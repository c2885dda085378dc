import { afterEach, describe, expect, test, vi } from 'vitest'
import type { MessageKey } from '../i18n/catalogue-keys'
import { t } from './messages'
import { PrintStatusConverter as converter } from './print-status-converter'
import type { OrderItem } from './records/print-task'

const items = (...statuses: string[]) => statuses.map((status) => ({ status }) as OrderItem)
const overall = (...statuses: string[]) => {
  const { status, text } = converter.calculateOrderStatus(
    converter.calculateItemStats(items(...statuses)),
  )
  return [status, text]
}

test('the built-in texts equal the Chinese catalogue', () => {
  const { ORDER_STATUS_I18N_KEY, ORDER_STATUS_TEXT, FALLBACK_ZH } = converter
  const codes = Object.keys(ORDER_STATUS_TEXT) as unknown as (keyof typeof ORDER_STATUS_TEXT)[]
  const builtIn = [
    ...codes.map((code) => [ORDER_STATUS_I18N_KEY[code], ORDER_STATUS_TEXT[code]]),
    ...Object.entries(FALLBACK_ZH),
  ] as [MessageKey, string][]
  expect(builtIn).toEqual(builtIn.map(([key]) => [key, t(key)]))
})

test('codes have texts; unknown ones say so or leave it to the cloud', () => {
  expect([36, 30, '30', 99, 'toString'].map(converter.orderStatusToText)).toEqual([
    ...['打印失败', '待打印', '待打印', '未知状态', '未知状态'],
  ])
  expect(['processing', 'queuing'].map(converter.orderItemStatusToText)).toEqual([
    ...['打印中', '未知状态'],
  ])
  expect(converter.translateErrorCode('store_no_printer')).toBe('门店未添加打印机')
  expect(['other', '', null].map(converter.translateErrorCode)).toEqual([null, null, null])
})

test.each([
  { statuses: [], result: [30, '待打印'] },
  { statuses: ['received', ''], result: [30, '待打印'] },
  { statuses: ['completed', 'processing'], result: [30, '打印中'] },
  { statuses: ['completed', 'completed'], result: [40, '完全打印完成'] },
  { statuses: ['failed', 'failed'], result: [36, '失败'] },
  { statuses: ['completed', 'failed', 'received'], result: [35, '部分打印完成'] },
  { statuses: ['completed', 'received'], result: [30, '打印中'] },
  { statuses: ['received', 'queuing'], result: [30, '打印中'] },
])('an order of $statuses is $result', ({ statuses, result }) => {
  expect(overall(...statuses)).toEqual(result)
})

test('an order is shown with its progress and its failures', () => {
  const some = converter.formatPrintStatusDisplay({
    items: items('completed', 'failed', 'received'),
  })
  expect(some).toEqual({
    text: '部分打印完成 (1/3) [失败1项]',
    progress: 67,
    status: 35,
    stats: { total: 3, received: 1, processing: 0, completed: 1, failed: 1 },
  })
  expect(converter.formatPrintStatusDisplay({ items: items('completed') }).text).toBe(
    '完全打印完成',
  )
  expect(converter.formatPrintStatusDisplay({})).toMatchObject({ text: '待打印', progress: 0 })
  const eight = items('failed', ...Array<string>(7).fill('received'))
  expect(converter.getPrintProgress(converter.calculateItemStats(eight))).toBe(13)
})

test('failed items are listed, and retried three times', () => {
  const failed: OrderItem[] = [
    { status: 'failed', order_item_id: 12, retry_count: 3 },
    { status: 'completed', file_name: 'b.pdf' },
    { status: 'failed', file_name: 'c.pdf', error_message: '缺纸' },
  ]
  expect(converter.buildPrintErrorLog(failed)).toBe('订单项12：未知错误\nc.pdf：缺纸')
  expect([failed.slice(0, 2), failed].map((list) => converter.hasRetryableItems(list))).toEqual([
    false,
    true,
  ])
})

describe('without catalogues', () => {
  afterEach(() => void vi.doUnmock('./packaged-files'))

  test('the built-in texts serve', async () => {
    vi.resetModules()
    vi.doMock('./packaged-files', () => ({ readPackagedJson: () => undefined }))
    const { PrintStatusConverter: alone } = await import('./print-status-converter')
    expect([alone.orderStatusToText(40), alone.orderItemStatusToText('failed')]).toEqual([
      '代收货',
      '打印失败',
    ])
    expect(alone.buildPrintErrorLog([{ status: 'failed', order_item_id: 1 }])).toBe(
      '订单项1：未知错误',
    )
    expect(alone.translateErrorCode('store_no_printer')).toBeNull()
  })
})
