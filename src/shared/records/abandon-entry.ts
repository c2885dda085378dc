/** The notice to the cloud that an order will not be printed here, as the outbox keeps it. */
export interface AbandonEntry {
  order_id: number | string
  order_sn: string
  terminal_id: string
  device_id: string
  reason: string
  timestamp: string
  retries: number
  nextRetryAt?: number
  /** refused too often; still sent, but rarely */
  dead?: boolean
  /** what was deleted; notices of older versions do not tell */
  parts?: GivenUpPart[]
}

/** One printer's part of an order, as the push that had brought it. */
export interface GivenUpPart {
  group_id?: number | string | null
  pushed_at?: string
}
