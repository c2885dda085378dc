import { anyText, id, isoTime, listOf, oneOf, type Rule, record, text } from './forms'
import type { Shop } from './shop'

type Entry = { printer_id: unknown; db_type: string }

const working = { name: text, printer_id: id, db_type: oneOf('mobile', 'photo') }
const failing = { ...working, error_type: text, error_message: anyText }

/** The fields of a health report, which comes over the order link or, while that is down, by request. */
export const healthReport: Record<string, Rule> = {
  device_unique_id: text,
  printers: record({ offline: listOf(record(failing)), online: listOf(record(working)) }),
  timestamp: isoTime,
}

/** Marks the printers that cannot print, and takes the mark from those that can again. */
export function takeHealthReport(shop: Shop, report: Record<string, unknown>) {
  const { offline, online } = report.printers as { offline: Entry[]; online: Entry[] }
  const mark = (entries: Entry[], error_status: number) => {
    for (const { printer_id, db_type } of entries) {
      const printers = db_type === 'photo' ? shop.photo_printers : shop.printers
      const printer = printers.find((known) => String(known.id) === String(printer_id))
      if (printer) printer.error_status = error_status
    }
  }
  mark(offline, 1)
  mark(online, 0)
}
