import type { CloudId } from '../../shared/records/cloud'
import type { OrderData } from '../../shared/records/order-data'
import { type OrderItem, PRINTER_TYPE, type PrintTask } from '../../shared/records/print-task'
import { inFolder, type OrderPlace } from './order-items'
import { buildPickupCodePath } from './task-paths'

export { buildOrderItems } from './order-items'
export { PRINTER_TYPE }

export interface TaskInput extends OrderPlace {
  orderId: CloudId
  orderData: OrderData
  targetPrinterAlias: string
  items: OrderItem[]
  /** the time in the frame that brought the order: it tells a repeated push from a new one */
  pushedAt?: string
}

const givenTimes = new Set<number>()
const MOST_TIMES = 1000

/**
 * Two parts of an order can have the same printer, and come in the same millisecond: with one id for both, one of
 * them would vanish.
 */
export function nextTaskId(orderId: CloudId, targetPrinter: string | null | undefined): string {
  let time = Date.now()
  while (givenTimes.has(time)) time++
  givenTimes.add(time)
  for (const oldest of givenTimes) if (givenTimes.size > MOST_TIMES) givenTimes.delete(oldest)
  return `${orderId}_${targetPrinter || 'default'}_${time}`
}

/** The queue entry for an order, or for the part of it that one printer prints. */
export function buildQueueItem(input: TaskInput): PrintTask {
  const { orderId, orderSn, targetPrinter, fileSaveDir, items, pushedAt } = input
  // The cloud fills these in; whatever is missing has a value of its kind.
  const order = input.orderData as OrderData & Record<keyof PrintTask, never>
  const isPhoto = order.printer_type === PRINTER_TYPE.PHOTO
  const pickupCodePage = isPhoto ? '' : order.pickup_code_url || ''
  return {
    id: nextTaskId(orderId, targetPrinter),
    order_id: orderId,
    group_id: order.group_id ?? null,
    order_sn: orderSn,
    order_no: order.order_no || orderSn,
    tenant_id: order.tenant_id || 0,
    store_id: order.store_id || 0,
    member_id: order.member_id || 0,
    member_name: order.member_name || (order.nickname as string) || '',
    terminal_id: order.terminal_id || 0,
    device_unique_id: order.device_unique_id || '',
    target_printer: targetPrinter ?? null,
    target_printer_alias: input.targetPrinterAlias,
    printer_type: order.printer_type || PRINTER_TYPE.DOCUMENT,
    is_reprint: order.is_reprint || false,
    status: 'received',
    order_status: order.order_status || 'received',
    payment_status: order.payment_status || (order.pay_status as string) || 'unpaid',
    total_amount: order.total_amount || 0,
    add_time: order.add_time || order.added_at || new Date().toISOString(),
    pay_time: order.pay_time || null,
    pickup_code_url: pickupCodePage,
    pickup_code: isPhoto ? '' : order.pickup_code || '',
    // Set whether or not the page has come: the task prints without it when there is no file.
    pickup_code_local_path: pickupCodePage
      ? inFolder(input, buildPickupCodePath(fileSaveDir, orderSn, targetPrinter ?? undefined))
      : '',
    items,
    printed_items: 0,
    total_items: items.length,
    ...(pushedAt && { pushed_at: pushedAt }),
  }
}
