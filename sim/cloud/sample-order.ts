/*
 * Builds the frame of a new one-item order for a device from what the shop knows of its terminal,
 * store and printers. It only reads the shop: the order is not added to `shop.orders` here, so a
 * second call before that happens gives the same ids. A device without a terminal still gets a
 * frame, with 0 for its store, tenant and terminal.
 */
import type { Frame, Shop } from './shop'
import { nextId } from './shop-queries'
import { terminalOf } from './terminals'

export interface SampleOrder {
  kind?: 'document' | 'photo'
  /** name of the printer; the store's first one for this kind without it */
  printer?: string
  copies?: number
  pages?: number
}

/** An order as a customer would send it, with files on this cloud's file host at `url`. */
export function sampleOrder(
  shop: Shop,
  device: string,
  url: string,
  { kind = 'document', printer, copies = 1, pages = 2 }: SampleOrder = {},
): Frame {
  const photo = kind === 'photo'
  const terminal = terminalOf(shop, device)
  const store = shop.stores.find(({ store_id }) => store_id === terminal?.store_id)
  const printers = photo ? shop.photo_printers : shop.printers
  // A printer asked for by name is taken even if it is inactive or in another store. Otherwise it
  // is the first active one of the terminal's store, or none.
  const target =
    printers.find(({ name }) => name === printer) ??
    printers.find(({ is_active, store_id }) => is_active && store_id === terminal?.store_id)

  // Order ids may be text; one that is no number counts as 0, since a single NaN would make the
  // maximum NaN. Without orders the first id is 50001.
  const orderId = nextId(
    shop.orders.map(({ order_id }) => Number(order_id) || 0),
    50001,
  )
  // Order 50001 gets item 500011; the factor of ten keeps the items of different orders apart.
  const itemId = orderId * 10 + 1
  const sn = `P${new Date().toISOString().slice(0, 10).replaceAll('-', '')}${orderId}`
  // Taken as text to keep leading zeros: 50001 gives "0001". Orders 10,000 apart share a code.
  const pickupCode = String(orderId).slice(-4)
  const name = photo ? '毕业照.png' : '课程论文.pdf'
  const settings = photo
    ? { method: { value_code: 'cy' }, format_size: 6 }
    : {
        size: { value_code: 'A4' },
        color: { value_code: 'hb' },
        printWay: { value_code: 'dm' },
        page_range: '',
      }

  // Item and file are joined by `order_item_id`. The print settings travel as JSON text inside the
  // frame, so a reader must parse them separately.
  return {
    type: 'new_print_order',
    order_id: orderId,
    timestamp: new Date().toISOString(),
    order_data: {
      id: orderId,
      order_no: sn,
      order_sn: sn,
      group_id: 1,
      tenant_id: store?.tenant_id ?? 0,
      store_id: terminal?.store_id ?? 0,
      terminal_id: terminal?.terminal_id ?? 0,
      device_unique_id: device,
      member_id: 7,
      member_name: '李同学',
      target_printer: printer ?? target?.name,
      target_printer_alias: target?.alias ?? '',
      printer_type: photo ? 2 : 1,
      payment_status: 'paid',
      total_amount: '1.50',
      add_time: new Date().toISOString(),
      pickup_code: photo ? '' : pickupCode,
      pickup_code_url: photo ? '' : `${url}/files/pickup-code.pdf?code=${pickupCode}`,
      items: [
        {
          order_item_id: itemId,
          product_sn: photo ? 'PHOTO-6' : 'DOC-A4',
          product_name: photo ? '6寸照片' : '文档打印',
          product_type: photo ? 2 : 1,
          product_price: '1.50',
          product_content: JSON.stringify({
            print_settings: { copy_num: copies, ...settings },
            shrink: 'nsy',
          }),
        },
      ],
      files: [
        {
          order_item_id: itemId,
          name,
          type: photo ? 'png' : 'pdf',
          url: photo ? `${url}/files/photo.png` : `${url}/files/document.pdf?pages=${pages}`,
        },
      ],
    },
  }
}
