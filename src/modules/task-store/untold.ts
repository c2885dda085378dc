import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import type { ArchiveEntry } from '../../shared/records/queue-data'

/** The item has ended, and the cloud has yet to hear how. One that waits again has no end to be told. */
export const isReportDue = ({ reportDue, status }: OrderItem) =>
  reportDue === true && (status === 'completed' || status === 'failed')

/** Should the cloud send the order again, only this record tells that it was printed. */
export const isUntold = ({ items }: PrintTask) => items?.some(isReportDue) ?? false

/** Nobody has deleted it. */
export const isShown = ({ isRemoved }: PrintTask) => !isRemoved

/** Some of it lies in the tray. */
export const hasPrinted = ({ items }: PrintTask) =>
  items?.some(({ status }) => status === 'completed') ?? false

/** Until the cloud knows what was printed it may send the order again, also after the record was deleted. */
export const isRemembered = (entry: PrintTask) => isShown(entry) || hasPrinted(entry)

/**
 * What stays of a record that the operator deletes: nothing, or what the cloud has to hear first. Of the rest
 * of the order it is told nothing any more.
 */
export function remainderOf(entry: ArchiveEntry): ArchiveEntry[] {
  if (entry.isRemoved) return [entry]
  const items = entry.items?.map((item) =>
    item.status === 'completed' ? item : { ...item, reportDue: false },
  )
  const remainder = { ...entry, items, isRemoved: true }
  return isUntold(remainder) ? [remainder] : []
}
