import path from 'node:path'
import type { CloudId } from '../../shared/records/cloud'
import type { OrderData, OrderFileInfo, OrderLine } from '../../shared/records/order-data'
import type { OrderItem } from '../../shared/records/print-task'
import { entriesOf, filesOf } from './file-entry'
import { resolvePrintParams } from './print-params'
import { buildPrintUrl } from './task-paths'

/** Where the files of an order go. */
export interface OrderPlace {
  orderId: CloudId | undefined
  fileSaveDir: string
  orderSn: CloudId | undefined
  targetPrinter?: string | null
  /** instead of the usual one */
  folder?: string
}

/** One thing to print of an order. */
export interface PlannedItem {
  order_item_id: CloudId | undefined
  /** whose print settings count */
  source: OrderLine | OrderFileInfo | OrderData
  file?: OrderFileInfo
  /** where the file lies after its download */
  print_url: string
}

/**
 * What there is to print of an order, and where each file goes. The download and the task both ask here:
 * two answers would leave a paid file unprinted, or print one of them twice.
 */
export function planOrderItems(order: OrderData, place: OrderPlace): PlannedItem[] {
  const taken = new Set<string>()
  return chooseItems(order, place.orderId).map((item, index) => {
    const { file, source } = item
    const name = file?.name || file?.file_name || (source === order && order.file_name) || 'file'
    const pathFor = (fileName: string) =>
      buildPrintUrl(
        place.fileSaveDir,
        place.orderSn,
        item.order_item_id,
        fileName,
        place.targetPrinter ?? undefined,
      )
    // Windows takes names that differ only in their letters' case for one.
    const isTaken = (path: string) => taken.has(path.toLowerCase())
    let print_url = pathFor(name)
    for (let position = index + 1; isTaken(print_url); position += 1000) {
      print_url = pathFor(`${position}_${name}`)
    }
    taken.add(print_url.toLowerCase())
    return { ...item, print_url: inFolder(place, print_url) }
  })
}

export const inFolder = ({ folder }: Pick<OrderPlace, 'folder'>, file: string) =>
  folder ? path.join(folder, path.basename(file)) : file

type ChosenItem = Omit<PlannedItem, 'print_url'>

/** An order lists lines, or only files, or names a single file, or nothing at all. */
function chooseItems(order: OrderData, orderId: CloudId | undefined): ChosenItem[] {
  const lines = entriesOf(order.items)
  const files = filesOf(order)
  if (lines.length) {
    const filesOfLines = new FilesOfLines(files)
    return lines.map((line, index) => {
      const file = filesOfLines.find(line) ?? files[index]
      if (file) filesOfLines.give(file)
      return { order_item_id: line.order_item_id, source: line, file }
    })
  }
  const listed = entriesOf(order.files)
  if (listed.length) {
    return listed.map((file, index) => ({
      order_item_id: file.order_item_id || file.belong_detail_id || deriveId(orderId, index),
      source: file,
      file,
    }))
  }
  return [{ order_item_id: deriveId(orderId, 0), source: order, file: files[0] }]
}

/** The files of an order by the lines that they belong to. There can be thousands of both. */
class FilesOfLines {
  private readonly byLine = new Map<CloudId, { files: OrderFileInfo[]; next: number }>()
  private readonly given = new Set<OrderFileInfo>()

  constructor(files: OrderFileInfo[]) {
    for (const file of files) {
      for (const id of new Set([file.belong_detail_id, file.order_item_id])) {
        // Ids that are absent on both sides are no match.
        if (id === undefined || id === null || id === '') continue
        const own = this.byLine.get(id) ?? { files: [], next: 0 }
        own.files.push(file)
        this.byLine.set(id, own)
      }
    }
  }

  /** Of lines with the same id each gets a file of its own, as long as there are some. */
  find({ order_item_id: id }: OrderLine): OrderFileInfo | undefined {
    const own = this.byLine.get(id as CloudId)
    if (!own) return undefined
    while (this.given.has(own.files[own.next] as OrderFileInfo)) own.next++
    return own.files[own.next] ?? own.files[0]
  }

  give(file: OrderFileInfo) {
    this.given.add(file)
  }
}

function deriveId(orderId: CloudId | undefined, position: number): CloudId {
  const number = Number(orderId)
  return Number.isFinite(number) ? number * 1000 + position : `${orderId}_${position}`
}

export function buildOrderItems(order: OrderData, place: OrderPlace): OrderItem[] {
  const hasLines = entriesOf(order.items).length > 0
  const isWholeOrder = !hasLines && !entriesOf(order.files).length
  return planOrderItems(order, place).map(({ order_item_id, source, file, print_url }) => {
    const { copy_num, ...settings } = resolvePrintParams(source, source.product_content)
    return {
      order_item_id,
      ...describeProduct(source, order, hasLines),
      ...(isWholeOrder ? describeSingleFile(order) : describeFile(file)),
      print_url,
      copy_num,
      status: 'received',
      print_started_time: null,
      print_completed_time: null,
      error_message: null,
      ...settings,
    }
  })
}

/** A file without a product of its own is one of the order's. */
function describeProduct(source: PlannedItem['source'], order: OrderData, isLine: boolean) {
  const { product_sn, product_name, product_type, product_price } = source as OrderLine
  const whole = order as OrderLine
  return {
    product_sn: product_sn || (isLine ? '' : whole.product_sn) || '',
    product_name: product_name || (isLine ? '' : whole.product_name || '打印文件'),
    product_type: source === order ? 0 : product_type || 0,
    product_price: source === order ? '0.00' : product_price || '0.00',
  }
}

function describeFile(file: Partial<OrderFileInfo> = {}) {
  return {
    file_name: file.name || file.file_name || '',
    file_url: file.url || file.file_url || file.file_path || '',
    file_type: file.type || file.file_type || 'pdf',
    file_size: file.size || file.file_size || 0,
  }
}

const describeSingleFile = ({ file_name, file_url, file_path, file_type, file_size }: OrderData) =>
  describeFile({
    file_name: file_name || 'unknown.pdf',
    file_url: (file_url as string) || file_path,
    file_type: file_type as string,
    file_size: file_size as number,
  })
