import type { AbandonEntry } from '../../shared/records/abandon-entry'

/** The notices of a stored outbox. A time or a count of another kind would make a timer run without a pause. */
export function usableNotices(value: unknown): AbandonEntry[] {
  if (!Array.isArray(value)) return []
  return value
    .filter((notice) => ['number', 'string'].includes(typeof notice?.order_id) && notice.order_id)
    .map(({ retries, nextRetryAt, ...notice }) => ({
      ...notice,
      retries: Number.isFinite(retries) ? retries : 0,
      ...(Number.isFinite(nextRetryAt) && { nextRetryAt }),
    }))
}
