import type { CloudId } from './cloud'

/** A file of an order, as the cloud names it; the older names mean the same. */
export interface OrderFileInfo {
  url?: string
  file_url?: string
  file_path?: string
  path?: string
  name?: string
  file_name?: string
  fileName?: string
  type?: string
  file_type?: string
  size?: number
  file_size?: number
  order_item_id?: CloudId
  belong_detail_id?: CloudId
  is_pickup_code?: boolean
  [field: string]: unknown
}

/** An order line; its print settings are read from it and from its `product_content`. */
export interface OrderLine {
  order_item_id?: CloudId
  id?: CloudId
  product_sn?: string
  product_name?: string
  product_type?: number
  product_price?: string
  [field: string]: unknown
}

/** What the cloud sends of one order for one printer. */
export interface OrderData {
  id?: CloudId
  order_id?: CloudId
  order_no?: CloudId
  order_sn?: CloudId
  group_id?: CloudId | null
  target_printer?: string
  target_printer_alias?: string | null
  printer_type?: number
  is_reprint?: boolean
  items?: OrderLine[]
  order_items?: OrderLine[]
  files?: OrderFileInfo[]
  /** the only file, when there is no list */
  file_path?: string
  file_name?: string
  order_item_id?: CloudId
  item_data?: { order_item_id?: CloudId }
  pickup_code_url?: string
  cover_pdf_url?: string
  pickup_code_local_path?: string
  [field: string]: unknown
}

/** The frame that brings an order, for the first time or to be printed once more. */
export interface OrderMessage {
  type: 'new_print_order' | 'reprint_order'
  order_id?: CloudId
  timestamp?: string
  order_data?: OrderData
}
