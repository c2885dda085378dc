import type { CloudId } from '../../shared/records/cloud'
import type { OrderData } from '../../shared/records/order-data'

/**
 * What names the folder and the files of an order. Its download and its task both ask here: with two answers a
 * paid order would never find its files.
 */
export function placeOf(orderId: CloudId, order: OrderData) {
  return {
    orderId,
    orderSn: order.order_no || order.order_sn || order.id || orderId,
    // Windows opens no printer by a name with blanks around it.
    targetPrinter: order.target_printer?.trim() || null,
  }
}
