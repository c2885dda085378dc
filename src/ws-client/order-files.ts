import { mapWithConcurrency } from '../modules/base/bounded-concurrency'
import type { FloatingNotification } from '../modules/notifications/floating-notification'
import { completeFile, entriesOf } from '../modules/order/file-entry'
import { inFolder, planOrderItems } from '../modules/order/order-items'
import type { OrderLocalizer } from '../modules/order/order-localizer'
import { buildPickupCodePath, isPhotoPrintOrder } from '../modules/order/task-paths'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData, OrderFileInfo, OrderMessage } from '../shared/records/order-data'

export interface DownloadOptions {
  message: OrderMessage
  fileSaveDir: string
  orderSn: CloudId | undefined
  targetPrinter: string | null
  folder?: string
  /** completes when the file lies at the target path */
  downloadFile: (
    file: OrderFileInfo,
    order: OrderData,
    orderId: CloudId | undefined,
    targetPath: string,
  ) => Promise<void>
}

export interface DownloadedFiles {
  hasFileToDownload: boolean
  /** empty when there is no such page or it did not come */
  downloadedPickupCodePath: string
  isPhotoPrintOrder: boolean
}

/** More than any customer orders. An order can name thousands, which would take all connections. */
const FILES_AT_A_TIME = 50

/**
 * Fetches all files of an order side by side. One print file that does not come fails the whole order,
 * which the cloud then sends again; without its pickup-code page it prints all the same.
 */
export async function downloadOrderFiles(options: DownloadOptions): Promise<DownloadedFiles> {
  const { message, fileSaveDir, orderSn, targetPrinter, folder, downloadFile } = options
  message.order_data ??= {}
  const { order_data: order, order_id: orderId } = message
  const isPhoto = isPhotoPrintOrder(order)
  // Everybody later reads the page's address there.
  if (!isPhoto && order.cover_pdf_url) order.pickup_code_url ||= order.cover_pdf_url

  const files = planOrderItems(withWholeFiles(order), {
    orderId,
    fileSaveDir,
    orderSn,
    targetPrinter,
    folder,
  })
    .filter(({ file }) => file?.url)
    .map(({ file = {}, print_url }) => ({ file, target: print_url }))
  const failures: string[] = []
  const downloads = mapWithConcurrency(files, FILES_AT_A_TIME, async ({ file, target }) => {
    try {
      await downloadFile(file, order, orderId, target)
    } catch (error) {
      failures.push(`${file.name || file.file_name || 'file'}（${(error as Error).message}）`)
    }
  })
  const [downloadedPickupCodePath] = await Promise.all([
    isPhoto ? '' : fetchPickupCode(order, options),
    downloads,
  ])
  if (!files.length) console.warn(`[离线订单] 订单 ${orderSn} 没有可下载的打印文件`)
  if (failures.length) {
    throw new Error(
      `订单 ${orderSn} 有 ${failures.length} 个打印文件下载失败: ${failures.join('; ')}`,
    )
  }
  return {
    hasFileToDownload: files.length > 0,
    downloadedPickupCodePath,
    isPhotoPrintOrder: isPhoto,
  }
}

async function fetchPickupCode(order: OrderData, options: DownloadOptions): Promise<string> {
  const { pickup_code_url: url } = order
  if (!url) return ''
  const { fileSaveDir, orderSn, targetPrinter, message, downloadFile } = options
  const usual = buildPickupCodePath(fileSaveDir, orderSn, targetPrinter ?? undefined)
  const target = inFolder(options, usual)
  const name = 'pickup_code.pdf'
  const page = { file_path: url, url, file_name: name, name, is_pickup_code: true }
  try {
    await downloadFile(page, order, message.order_id, target)
    return target
  } catch (error) {
    console.warn('[OrderIntake] 取件码页下载失败:', (error as Error).message)
    return ''
  }
}

/** The same fields as after the localizer: the items' paths are built from them. */
function withWholeFiles(order: OrderData): OrderData {
  return Array.isArray(order.files)
    ? { ...order, files: entriesOf(order.files).map(completeFile) }
    : order
}

/** The data that the rest of the intake works with; the frame's own stay as they came, but for photos. */
export function localizeOrder(
  message: OrderMessage,
  localizer: OrderLocalizer | null | undefined,
  downloadedPickupCodePath: string,
  isPhoto: boolean,
): OrderData {
  const received = message.order_data ?? {}
  const localized = tryToLocalize(received, localizer)
  if (downloadedPickupCodePath) {
    localized.pickup_code_url ||= received.pickup_code_url || ''
    localized.pickup_code_local_path ||= downloadedPickupCodePath
  }
  if (isPhoto) {
    for (const order of [received, localized]) {
      Object.assign(order, { pickup_code_url: '', pickup_code_local_path: '' })
    }
  }
  if (received.is_reprint === true) localized.is_reprint ||= true
  return localized
}

function tryToLocalize(order: OrderData, localizer: OrderLocalizer | null | undefined) {
  try {
    if (localizer) return localizer.localizeOrderData(order)
  } catch (error) {
    console.error('[OrderIntake] 订单本地化失败:', error)
  }
  return withWholeFiles({ ...order })
}

export interface NewOrderNotice {
  floatingNotification: Pick<FloatingNotification, 'showNewOrderNotification'> | null | undefined
  safeSendToRenderer: (
    channel: 'show-new-order-notification',
    payload: OrderData & { id: CloudId; receivedAt: number },
  ) => void
  orderId: CloudId
  localizedOrderData: OrderData
}

/** In a window of its own on the desktop; the page tells only when there is none. Never fails. */
export function notifyNewOrder(notice: NewOrderNotice): void {
  const { floatingNotification, safeSendToRenderer, orderId, localizedOrderData } = notice
  const payload = { id: orderId, ...localizedOrderData, receivedAt: Date.now() }
  try {
    if (!floatingNotification) throw new Error('there are no pop-ups')
    floatingNotification.showNewOrderNotification(payload)
  } catch (error) {
    console.warn('[OrderIntake] 新订单弹窗失败，改由界面提示:', (error as Error).message)
    try {
      safeSendToRenderer('show-new-order-notification', { ...payload, id: payload.id ?? orderId })
    } catch (failure) {
      console.error('[OrderIntake] 新订单提示失败:', failure)
    }
  }
}
