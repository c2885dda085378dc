import type { CloudId } from '../../shared/records/cloud'
import type { PrintTask } from '../../shared/records/print-task'

type Id = CloudId | null | undefined

/** An order that goes to several printers comes as several groups; 0 and the empty text mean none. */
export const hasGroup = (groupId: Id) =>
  groupId !== undefined && groupId !== null && !['', '0'].includes(String(groupId))

export const isSameGroup = (one: Id, other: Id) =>
  !hasGroup(one) || !hasGroup(other) || String(one) === String(other)

const isSame = (known: Id, wanted: string) => wanted !== '' && String(known ?? '') === wanted

/** Whether a task or record belongs to an order, by its number or its id. An empty value matches nothing. */
export function matchOrderItem(entry: PrintTask, orderId: string, orderSn: string): boolean {
  return (
    isSame(entry.order_sn || entry.order_no, orderSn) || isSame(entry.order_id || entry.id, orderId)
  )
}

export const textOf = (id: Id) => String(id ?? '')
