import { callCloud } from '../../shared/api-client'
import type { ApiEnvelope } from '../../shared/records/cloud'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { delay } from '../../shared/time-limit'
import { LOG_ACTIONS } from '../log-actions'
import { logError, logWarn } from '../log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import { isFinal } from './item-states'
import { buildStatusReport, type OrderItemStatusReport, type ReportedStatus } from './status-report'

export type OrderStatusReply = ApiEnvelope<{ order_status?: number; order_status_text?: string }>

/** Asked anew before each request: an aborted signal means that the report is no news any more. */
interface Relevance {
  readonly signal?: AbortSignal
}

const ADDRESS = '/order/order-item/update-status'
const MAX_ATTEMPTS = 3
const PAUSE_MS = 1000

/** by item: its latest report, while that is on its way */
const latest = new Map<unknown, AbortController>()

/** Tells the cloud how each order item fares. */
export const apiNotify = {
  /**
   * Up to three tries; gives the delivered reply or null, never fails. Dates the item. A newer report of the
   * item ends this one, and so does the end of a print whose start is reported: the cloud takes what comes
   * last for the truth.
   */
  async updateOrderItemStatusViaApi(
    this: Handler,
    item: OrderItem,
    task: PrintTask,
    status: ReportedStatus,
    errorMessage: string | null = null,
  ): Promise<OrderStatusReply | null> {
    const key = item.order_item_id ?? item
    const report = new AbortController()
    latest.get(key)?.abort()
    latest.set(key, report)
    const relevance: Relevance = {
      get signal() {
        if (status === 'processing' && isFinal(item)) report.abort()
        return report.signal
      },
    }
    const update = () =>
      this._doUpdateOrderItemStatusViaApi(item, task, status, errorMessage, relevance)
    const reply = await tryThreeTimes(update, relevance, item)
    if (latest.get(key) === report) latest.delete(key)
    return reply
  },

  /** One try: with the shared token, then once without. */
  async _doUpdateOrderItemStatusViaApi(
    this: Handler,
    item: OrderItem,
    task: PrintTask,
    status: ReportedStatus,
    errorMessage: string | null = null,
    relevance: Relevance = {},
  ): Promise<OrderStatusReply | null> {
    const report = buildStatusReport(item, task, status, errorMessage)
    try {
      const reply = await this.sendApiRequestWithClient(report, relevance)
      if (reply) return reply
    } catch (error) {
      if (relevance.signal?.aborted) return null
      const text = '[AutoPrintQueueHandlerV2] API客户端请求失败，改用直接请求:'
      logWarn(LOG_ACTIONS.NOTIFY_WARN, text, error)
    }
    return this.sendApiRequestWithFetch(report, relevance)
  },

  /** Repeats by itself, and fails when the cloud refuses or does not answer. */
  async sendApiRequestWithClient(
    this: Handler,
    report: OrderItemStatusReport,
    relevance: Relevance = {},
  ): Promise<OrderStatusReply | null> {
    const reply = (await this.apiClient.request(ADDRESS, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
      get signal() {
        return relevance.signal
      },
    })) as OrderStatusReply | null
    if (reply?.code !== 200) {
      warnOfRefusal('API客户端', reply?.message)
      return null
    }
    const { order_status, order_status_text } = reply.data ?? {}
    if (order_status !== undefined && order_status !== null) {
      const { order_id } = report
      this.notifyOrderStatusChanged({ order_id }, order_status, order_status_text)
    }
    return reply
  },

  /** Never fails. */
  async sendApiRequestWithFetch(
    this: Handler,
    report: OrderItemStatusReport,
    { signal }: Relevance = {},
  ): Promise<OrderStatusReply | null> {
    const answer = await callCloud<NonNullable<OrderStatusReply['data']>>(ADDRESS, report, {
      signal,
    })
    const { status } = answer
    if (status !== undefined && (status < 200 || status > 299)) {
      warnOfRefusal('直接请求', `HTTP ${status}`)
    } else if (!answer.success) {
      const text = '[AutoPrintQueueHandlerV2] 直接请求异常:'
      logError(LOG_ACTIONS.NOTIFY_ERROR, text, answer.error)
    } else if (answer.body.code === 200) {
      return answer.body
    } else {
      warnOfRefusal('直接请求', answer.body.message)
    }
    return null
  },
}

async function tryThreeTimes(
  update: () => Promise<OrderStatusReply | null>,
  relevance: Relevance,
  { order_item_id }: OrderItem,
): Promise<OrderStatusReply | null> {
  const name = `[AutoPrintQueueHandlerV2] 订单项 ${order_item_id}`
  let failure: unknown
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    if (attempt > 1) await delay(PAUSE_MS * (attempt - 1))
    try {
      const reply = await update()
      if (reply) return reply
      failure = 'API返回失败'
    } catch (error) {
      failure = error
      const text = `${name} 第 ${attempt}/${MAX_ATTEMPTS} 次状态上报异常:`
      logWarn(LOG_ACTIONS.NOTIFY_WARN, text, error)
    }
    if (relevance.signal?.aborted) return null
  }
  const text = `${name} 状态更新最终失败，本地状态保持不变:`
  logError(LOG_ACTIONS.NOTIFY_ERROR, text, failure || '未知错误')
  return null
}

const warnOfRefusal = (channel: string, message = '未知错误') =>
  logWarn(
    LOG_ACTIONS.NOTIFY_WARN,
    `[AutoPrintQueueHandlerV2] ${channel}更新订单项状态失败:`,
    message || '未知错误',
  )
