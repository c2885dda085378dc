import { getLanguage, t } from '../../../shared/messages'
import { LOCKED } from '../../../shared/pdf-composer/locked'
import type { OrderItem } from '../../../shared/records/print-task'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logWarn } from '../../base/log-helpers'
import type { FileCheckError } from '../types'

/** What is wrong with a customer's file. */
export interface FileFault {
  errorCode: string
  /** for the shop and the customer */
  errorMessage: string
  /** for the operation log, behind the name of the item */
  logText: string
}

/** Faults of the file as it lies on the disk. */
export const fileFaults = {
  noPath: (): FileFault => ({
    errorCode: 'file_path_missing',
    errorMessage: '订单项缺少文件路径信息',
    logText: '没有文件路径',
  }),
  notFound: (path: string): FileFault => ({
    errorCode: 'file_not_found',
    errorMessage: t('main.terr.fileMissing', { path }),
    logText: `文件不存在: ${path}`,
  }),
  empty: (path: string): FileFault => ({
    errorCode: 'file_empty',
    errorMessage: t('main.terr.fileEmpty', { path }),
    logText: `文件为空: ${path}`,
  }),
  tooLarge: (size: string): FileFault => ({
    errorCode: 'file_too_large',
    errorMessage: t('main.terr.fileTooLarge', { size }),
    logText: `文件过大: ${size}MB`,
  }),
  unsupported: (path: string, extension: string): FileFault => ({
    errorCode: 'unsupported_format',
    errorMessage: t('main.terr.unsupportedFormat', { extension }),
    logText: `非PDF文件: ${path}`,
  }),
  noPicture: (path: string, extension = ''): FileFault => ({
    errorCode: 'file_corrupted',
    errorMessage: t('main.terr.unsupportedFormat', { extension }),
    logText: `不是图片: ${path}`,
  }),
  badPicture: (path: string, reason: string): FileFault => ({
    errorCode: 'file_corrupted',
    errorMessage: `图片无法打印：${reason}`,
    logText: `图片无法打印（${reason}）: ${path}`,
  }),
  noPages: (pageRange: string): FileFault => ({
    errorCode: 'page_range_empty',
    errorMessage: `页码范围 ${pageRange} 不含任何页面`,
    logText: `页码范围 ${pageRange} 不含任何页面`,
  }),
  unexamined: (reason: string): FileFault => ({
    errorCode: 'file_access_error',
    errorMessage: `文件状态检查失败：${reason}`,
    logText: `文件状态检查失败: ${reason}`,
  }),
}

/** What the look into a document found. */
export function pdfFault(path: string, errorCode = 'file_corrupted', reason = ''): FileFault {
  const fault = (errorMessage: string, title: string): FileFault => ({
    errorCode,
    errorMessage,
    logText: `${title}: ${path}`,
  })
  if (errorCode === 'invalid_pdf')
    return fault(t('main.terr.invalidPdf', { path }), '非有效PDF文件')
  if (errorCode === 'file_corrupted') {
    const told = reason === LOCKED['zh-CN'] ? LOCKED[getLanguage()] : reason
    return fault(t('main.terr.pdfCorrupted', { reason: told }), 'PDF文件损坏')
  }
  if (errorCode === 'file_access_error') return fault(`文件读取失败：${reason}`, '文件读取失败')
  return fault(reason || '文件预检失败', '预检未通过')
}

/** Enters the fault into the operation log and gives the item's check its end. */
export function reportFault(
  orderItem: OrderItem,
  itemIndex: number,
  filePath: string | undefined,
  { errorCode, errorMessage, logText }: FileFault,
): { error: FileCheckError } {
  warnOfFile(orderItem, logText)
  const detectedAt = new Date().toISOString()
  return { error: { orderItem, itemIndex, filePath, errorCode, errorMessage, detectedAt } }
}

export function warnOfFile({ order_item_id }: OrderItem, text: string): void {
  const item = `[AutoPrintQueueHandlerV2] [文件预检] 订单项 ${order_item_id}`
  logWarn(LOG_ACTIONS.FILE_PROCESS_WARN, `${item} ${text}`)
}
