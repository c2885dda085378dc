import { RECORD_TYPES, type RecordsData } from '../../shared/records/queue-data'

/** Only task ids tell: an order that is split over several printers gives several tasks. */
export function archivedIds(records: RecordsData): Set<string> {
  const entries = RECORD_TYPES.flatMap((type) => records[type] ?? [])
  return new Set(entries.map((entry) => entry?.id).filter(Boolean))
}
