import type { OrderData, OrderFileInfo } from '../../shared/records/order-data'

const isObject = (value: unknown) => typeof value === 'object' && value !== null

/** The objects of a list in an order; whatever else the cloud sends there is passed over. */
export const entriesOf = <Entry extends object>(list: Entry[] | undefined): Entry[] =>
  Array.isArray(list) ? list.filter(isObject) : []

/** A file entry with the fields that everybody reads. A name without an ending could not be printed. */
export function completeFile(file: OrderFileInfo): OrderFileInfo {
  return {
    ...file,
    name: file.name || file.file_name || 'unknown_file',
    url: file.url || '',
    size: file.size || 0,
    type: file.type || '',
    belong_detail_id: file.belong_detail_id || file.order_item_id || 'default_belong_detail_id',
  }
}

/** The files of an order; some orders name a single one in a form of its own. */
export function filesOf(order: OrderData): OrderFileInfo[] {
  const listed = entriesOf(order.files)
  const { file_path, file_name } = order
  if (listed.length || !file_path || !file_name) return listed
  return [{ file_path, file_name, url: file_path, name: file_name }]
}
