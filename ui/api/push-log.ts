import type { CloudId } from '../../src/shared/records/cloud'
import { apiPost } from './client'

export interface PushLogQuery {
  page: number
  page_size: number
  device_unique_id: string
  push_type?: number
  message_type?: string
  /** days as "2027-01-31"; both count */
  start_date?: string
  end_date?: string
}

/** One message of the cloud to this terminal. The cloud may name its fields in more than one way. */
export interface PushLogRow {
  id?: CloudId
  /** 1 when it has reached the terminal, 2 when not */
  workerman_result?: number
  push_type?: number
  message_type?: string
  detail?: string
  message?: string
  [field: string]: unknown
}

export const getOrderPushLogList = (query: PushLogQuery) =>
  apiPost<{ list?: PushLogRow[]; total?: number }>('/print/order-push-log/list', query)
