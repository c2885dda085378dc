import type { CloudId } from '../../shared/records/cloud'
import type { PrinterHealthReportEntry, StorePrinter } from './types'

/** A document and a photo printer with the same id share one state. */
export const stateKey = (printerId: CloudId | undefined) => `db_${printerId}`

/** How a report names a printer; null for one that has no name at all. */
export function printerEntry(printer: StorePrinter): PrinterHealthReportEntry | null {
  const name = printer.name || printer.alias
  return name ? { name, printer_id: printer.id, db_type: printer._dbType } : null
}
