import type { MessageKey } from '../i18n/catalogue-keys'

/** Order statuses of the cloud. */
export const ORDER_STATUS = {
  SUBMITTED: 10,
  PAID: 20,
  RECEIVED: 30,
  PARTIAL_PRINTED: 35,
  PRINT_FAILED: 36,
  WAITING_RECEIVE: 40,
  WAITING_EVALUATE: 50,
  COMPLETED: 60,
} as const

export type OrderStatus = (typeof ORDER_STATUS)[keyof typeof ORDER_STATUS]

export const ORDER_STATUS_I18N_KEY = {
  10: 'main.status.s10',
  20: 'main.status.s20',
  30: 'main.status.s30',
  35: 'main.status.s35',
  36: 'main.status.s36',
  40: 'main.status.s40',
  50: 'main.status.s50',
  60: 'main.status.s60',
} as const satisfies Record<OrderStatus, MessageKey>

/** The built-in texts serve while no catalogue does. */
export const ORDER_STATUS_TEXT: Record<OrderStatus, string> = {
  10: '已提交',
  20: '已支付',
  30: '待打印',
  35: '部分打印完成',
  36: '打印失败',
  40: '代收货',
  50: '代评价',
  60: '交易完成',
}

export const ORDER_ITEM_STATUS = {
  PENDING: 'received',
  PROCESSING: 'processing',
  COMPLETED: 'completed',
  FAILED: 'failed',
} as const

type ItemStatus = (typeof ORDER_ITEM_STATUS)[keyof typeof ORDER_ITEM_STATUS]

export const ORDER_ITEM_STATUS_I18N_KEY = {
  received: 'main.status.itemReceived',
  processing: 'main.status.itemPrinting',
  completed: 'main.status.itemCompleted',
  failed: 'main.status.itemFailed',
} as const satisfies Record<ItemStatus, MessageKey>

export const ORDER_ITEM_STATUS_TEXT: Record<ItemStatus, string> = {
  received: '待打印',
  processing: '打印中',
  completed: '打印完成',
  failed: '打印失败',
}

/** Why an order item failed. */
export const ERROR_TYPE = {
  PRINTER_RELATED: 'printer_related',
  ORDER_RELATED: 'order_related',
  SOFTWARE_OFFLINE: 'software_offline',
} as const

export const ERROR_CODE_I18N_KEY = {
  software_offline: 'main.printError.software_offline',
  terminal_not_found: 'main.printError.terminal_not_found',
  store_no_available_printer: 'main.printError.store_no_available_printer',
  store_no_printer: 'main.printError.store_no_printer',
  printer_disabled: 'main.printError.printer_disabled',
  printer_no_match: 'main.printError.printer_no_match',
  photo_printer_no_match: 'main.printError.photo_printer_no_match',
  print_setting_empty: 'main.printError.print_setting_empty',
  work_type_invalid: 'main.printError.work_type_invalid',
  order_item_empty: 'main.printError.order_item_empty',
} as const satisfies Record<string, MessageKey>

export const QUEUE_EVENT_TYPE = {
  TASK_STARTED: 'task_started',
  TASK_COMPLETED: 'task_completed',
  TASK_FAILED: 'task_failed',
  PICKUP_CODE_PRINTING: 'pickup_code_printing',
  PICKUP_CODE_COMPLETED: 'pickup_code_completed',
  PICKUP_CODE_SKIPPED: 'pickup_code_skipped',
  PICKUP_CODE_FAILED: 'pickup_code_failed',
  ITEM_PRINTING: 'item_printing',
  ITEM_COMPLETED: 'item_completed',
  ITEM_FAILED: 'item_failed',
  ITEM_RETRY: 'item_retry',
  ORDER_STATUS_CHANGED: 'order_status_changed',
} as const

export const FALLBACK_ZH = {
  'main.status.itemReceived': '待打印',
  'main.status.itemPrinting': '打印中',
  'main.status.itemCompleted': '打印完成',
  'main.status.itemFailed': '打印失败',
  'main.status.unknownStatus': '未知状态',
  'main.status.itemPrefix': '订单项{id}',
  'main.status.unknownError': '未知错误',
  'main.status.errorLog': '{item}：{msg}',
  'main.status.failedSuffix': '[失败{count}项]',
  'main.status.calcPrinting': '打印中',
  'main.status.calcPending': '待打印',
  'main.status.calcFullDone': '完全打印完成',
  'main.status.calcFailed': '失败',
  'main.status.calcPartial': '部分打印完成',
} as const satisfies Partial<Record<MessageKey, string>>
