/** One line of the local operation log; every writer adds fields of its own. */
export interface LogEntry {
  /** the shop's wall-clock time, although it ends in Z */
  ts: string
  terminal_id: string
  device_id: string
  /** info, warn or error */
  level: string
  action: string
  detail?: string
  message?: string
  printer?: string
  [field: string]: unknown
}

export interface LogQuery {
  /** a day as `YYYY-MM-DD`, or a time */
  startDate?: string | number | Date
  endDate?: string | number | Date
  level?: string
  keyword?: string
  page?: number
  pageSize?: number
}

export interface LogQueryResult {
  total: number
  page: number
  pageSize: number
  items: LogEntry[]
}
