import type { OrderItem, PrintTask } from '../../../shared/records/print-task'

export type ReportedStatus = 'processing' | 'completed' | 'failed'

/** What the cloud is told of one order item. The order of the keys is the cloud's. */
export type OrderItemStatusReport = ReturnType<typeof buildStatusReport>

/** Dates the item where nobody has: every report of one print gives the same times. */
export function buildStatusReport(
  item: OrderItem,
  task: PrintTask,
  status: ReportedStatus,
  errorMessage?: string | null,
) {
  const now = new Date().toISOString()
  return {
    order_item_id: item.order_item_id,
    order_id: cloudOrderId(task.order_id),
    order_sn: task.order_sn || null,
    status,
    error_message: errorMessage || item.error_message || null,
    error_type: item.error_type || null,
    error_code: item.error_code ?? null,
    retry_count: item.retry_count || 0,
    ...(status === 'processing' ? startOf(item, now) : endOf(item, now)),
    ...(status === 'failed' && errorMessage
      ? { print_error_log: errorLog(item, errorMessage, now) }
      : {}),
  }
}

/** One order can have several tasks. Tasks of older versions may have no number. */
export const orderOf = ({ order_id, id }: PrintTask) => String(cloudOrderId(order_id) ?? id)

/** Tells the items of all orders apart. Items of older versions may have no number. */
export const itemKey = (task: PrintTask, item: OrderItem) =>
  `${orderOf(task)} ${item.order_item_id ?? item.print_url}`

/** A task of one print group bears its order's id with an ending. */
const cloudOrderId = (orderId: PrintTask['order_id']) =>
  typeof orderId === 'string' ? orderId.replace(/_.*$/s, '') : orderId

function startOf(item: OrderItem, now: string) {
  item.print_started_time ||= now
  return { print_started_time: item.print_started_time }
}

function endOf(item: OrderItem, now: string) {
  const started = item.print_started_time || ''
  const ended = item.print_completed_time || ''
  // An end before the start is that of an earlier print, unless the clock was set back.
  if (!ended || ended < started) item.print_completed_time = now < started ? started : now
  const print_completed_time = item.print_completed_time as string
  if (!started) return { print_completed_time }
  const print_duration = Date.parse(print_completed_time) - Date.parse(started)
  return { print_completed_time, print_duration }
}

const errorLog = (item: OrderItem, error_message: string, failed_at: string) =>
  JSON.stringify({
    order_item_id: item.order_item_id,
    file_name: item.file_name || item.product_name || '未知文件',
    error_message,
    error_type: item.error_type || 'printer_related',
    retry_count: item.retry_count || 0,
    failed_at,
  })
