import { RECORD_TYPES, type RecordsData, type RecordType } from '../../shared/records/queue-data'

/** How long downloaded order files and the records of finished tasks are kept. */
export const PRINT_RETENTION_MS = 24 * 60 * 60 * 1000

export type RecordCaps = Record<RecordType, { maxCount: number }>

export const RECORD_CAPS: RecordCaps = {
  success: { maxCount: 1000 },
  partial: { maxCount: 500 },
  failed: { maxCount: 500 },
}

/**
 * At every archiving: drops what was archived 24 hours ago and cuts each list to its cap, in place. The
 * hourly pass over the orders that the store marked complete is `auto-print/record-ageing.ts`.
 */
export function limitRecords(records: RecordsData, caps = RECORD_CAPS) {
  const now = Date.now()
  for (const type of RECORD_TYPES) {
    records[type] = (records[type] ?? [])
      .filter(({ archivedAt }) => now - new Date(archivedAt).getTime() < PRINT_RETENTION_MS)
      .slice(0, caps[type].maxCount)
  }
}
