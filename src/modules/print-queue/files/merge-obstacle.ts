import path from 'node:path'
import type { OrderItem } from '../../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { ResolvedPrintParams, TaskPrintJob } from '../types'

const IMAGES = new Set(['.jpg', '.jpeg', '.png'])

/** Still a picture, since it could not become a page of PDF. */
export const isImage = (filePath: string) => IMAGES.has(path.extname(filePath).toLowerCase())

/** Why a task's documents have to print one by one; empty when one job can print them all. */
export function mergeObstacle(handler: Handler, jobs: TaskPrintJob[], hasPickupCode: boolean) {
  if (jobs.some(({ filePath }) => isImage(filePath))) return '包含图片文件'
  if (jobs.length === 1 && !hasPickupCode) return '只有一个文件且没有取件码页'
  const settings = jobs.flatMap((job) => (job.orderItem ? [settingsOf(handler, job)] : []))
  // Page 1 would lie on the back of the cover, and the next document on the back of an odd last page.
  if (settings.some(({ duplexMode }) => duplexMode === 'duplex')) return '包含双面打印'
  const kinds = new Set(settings.map((each) => Object.values(each).join()))
  return kinds.size > 1 ? '各订单项的打印设置不同' : ''
}

/** How an item's document is printed on its own. */
export function settingsOf(
  handler: Handler,
  { orderItem }: { orderItem: OrderItem },
): Required<ResolvedPrintParams> {
  const { colorMode, duplexMode, paperSize } = handler._resolvePrintParams(orderItem)
  return { colorMode, duplexMode, paperSize: paperSize || orderItem.paper_size || 'A4' }
}
