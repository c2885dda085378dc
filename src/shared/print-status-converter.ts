import type { MessageKey } from '../i18n/catalogue-keys'
import { fillIn, type MessageParams, t } from './message-lookup'
import * as vocabulary from './print-status-vocabulary'
import { ORDER_STATUS, type OrderStatus } from './print-status-vocabulary'
import type { OrderItem, OrderItemStatus } from './records/print-task'

/** How many items of an order are in each status; `total` counts unknown statuses too. */
export type ItemStats = Record<OrderItemStatus | 'total', number>

/** Names the cloud's codes of orders and items, and sums up an order by the cloud's own rule. */
export const PrintStatusConverter = {
  ...vocabulary,
  orderStatusToText,
  orderItemStatusToText,
  translateErrorCode,
  calculateItemStats,
  calculateOrderStatus,
  getPrintProgress,
  canMarkOrderComplete,
  hasRetryableItems,
  buildPrintErrorLog,
  formatPrintStatusDisplay,
}

function orderStatusToText(status: number | string): string {
  return statusText(status, vocabulary.ORDER_STATUS_I18N_KEY, vocabulary.ORDER_STATUS_TEXT)
}

function orderItemStatusToText(status: string): string {
  const { ORDER_ITEM_STATUS_I18N_KEY, ORDER_ITEM_STATUS_TEXT } = vocabulary
  return statusText(status, ORDER_ITEM_STATUS_I18N_KEY, ORDER_ITEM_STATUS_TEXT)
}

/** Null means: show the cloud's own message. */
function translateErrorCode(code?: string | null): string | null {
  const key = code && entryOf(vocabulary.ERROR_CODE_I18N_KEY, code)
  return (key && st(key)) || null
}

function calculateItemStats(items: OrderItem[]): ItemStats {
  const count = (wanted: OrderItemStatus) =>
    items.filter(({ status }) => (status || 'received') === wanted).length
  return {
    total: items.length,
    received: count('received'),
    processing: count('processing'),
    completed: count('completed'),
    failed: count('failed'),
  }
}

function calculateOrderStatus(stats: ItemStats): { status: OrderStatus; text: string } {
  const { total, received, processing, completed, failed } = stats
  const overall = (status: OrderStatus, key: MessageKey) => ({ status, text: st(key) })
  if (processing > 0) return overall(ORDER_STATUS.RECEIVED, 'main.status.calcPrinting')
  if (received === total) return overall(ORDER_STATUS.RECEIVED, 'main.status.calcPending')
  if (completed === total) return overall(ORDER_STATUS.WAITING_RECEIVE, 'main.status.calcFullDone')
  if (failed === total) return overall(ORDER_STATUS.PRINT_FAILED, 'main.status.calcFailed')
  if (completed > 0 && failed > 0)
    return overall(ORDER_STATUS.PARTIAL_PRINTED, 'main.status.calcPartial')
  return overall(ORDER_STATUS.RECEIVED, 'main.status.calcPrinting')
}

/** Per cent of the items that are over, whatever their outcome. */
function getPrintProgress({ total, completed, failed }: ItemStats): number {
  return total === 0 ? 0 : Math.round(((completed + failed) / total) * 100)
}

function canMarkOrderComplete({ total, completed }: ItemStats): boolean {
  return completed === total
}

function hasRetryableItems(items: OrderItem[], maxRetry = 3): boolean {
  return items.some((item) => item.status === 'failed' && (item.retry_count ?? 0) < maxRetry)
}

/** One line a failed item. */
function buildPrintErrorLog(items: OrderItem[]): string {
  return items
    .filter(({ status }) => status === 'failed')
    .map(({ product_name, file_name, order_item_id, error_message }) => {
      const item = product_name || file_name || st('main.status.itemPrefix', { id: order_item_id })
      const msg = error_message || st('main.status.unknownError')
      return st('main.status.errorLog', { item, msg })
    })
    .join('\n')
}

function formatPrintStatusDisplay(order: { items?: OrderItem[] | null }) {
  const stats = calculateItemStats(order.items ?? [])
  const { status, text } = calculateOrderStatus(stats)
  const { total, completed, failed } = stats
  const parts = [text]
  if (total > 1) parts.push(`(${completed}/${total})`)
  if (failed > 0) parts.push(st('main.status.failedSuffix', { count: failed }))
  return { text: parts.join(' '), progress: getPrintProgress(stats), status, stats }
}

function statusText(
  status: number | string,
  keys: Record<string, MessageKey>,
  texts: Record<string, string>,
): string {
  const key = entryOf(keys, status)
  return (key && st(key)) || entryOf(texts, status) || st('main.status.unknownStatus')
}

/** The text of a key from the catalogues or, when they have none or are not there, the built-in one. */
function st(key: MessageKey, params: MessageParams = {}): string {
  let text = ''
  try {
    text = t(key, params)
  } catch {
    // The built-in texts do without the catalogues.
  }
  return text || fillIn(entryOf(vocabulary.FALLBACK_ZH, key) ?? '', params)
}

function entryOf<Value>(table: Record<string, Value>, name: number | string): Value | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}
