import type { NoticeKind } from '../modules/notifications/card-page'
import { isWithdrawnBy } from '../modules/order/order-notices'
import { t } from '../shared/messages'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { completeOrder } from './complete-order'
import { inWords, type NoticeOrder, orderOf } from './notice-order'
import type { Frame } from './types'

const CANCEL = '取消订单'
const COMPLETE = '订单完成'
const REPRINT = '重打'

/** What the back office tells of orders that are here or on their way. None of these fails. */
export const orderNotices = {
  async handleCancelPrintOrder(this: Client, notice: Frame): Promise<void> {
    const order = orderOf(notice, CANCEL)
    if (!order) return
    if (this.cancelDedup.isProcessed(order.id, order.sn)) {
      return console.log(`[${CANCEL}] 订单已处理过取消消息，跳过重复通知: ${inWords(order)}`)
    }
    // Before anything waits: the server tells it by two ways.
    this.cancelDedup.mark(order.id, order.sn)
    try {
      withdraw(this, notice)
      this.queueStore.forgetOrder(order.id, order.sn)
      const count = await remove(this, order, CANCEL)
      const details = { removed_count: count }
      if (!count) return tell(this, 'cancelMiss', 'info', order, details)
      tell(this, 'cancelled', 'warning', order, details)
      this.notifyQueueUpdate()
      this.safeSendToRenderer('print-queue-updated')
      this.safeSendToRenderer('cancel-order-processed', { ...order.given, ...details })
    } catch (error) {
      console.error(`[${CANCEL}] 处理取消通知失败:`, error)
      this.cancelDedup.rollback(order.id, order.sn)
    }
  },

  async handleCompletePrintOrder(this: Client, notice: Frame): Promise<void> {
    const order = orderOf(notice, COMPLETE)
    if (!order) return
    if (this.completeDedup.isProcessed(order.id, order.sn)) {
      return console.log(`[${COMPLETE}] 订单已处理过完成消息，跳过重复通知: ${inWords(order)}`)
    }
    try {
      withdraw(this, notice)
      this.queueStore.forgetOrder(order.id, order.sn)
      const moved_count = await completeOrder(this, order)
      if (moved_count) {
        tell(this, 'completed', 'success', order, { moved_count })
        this.notifyQueueUpdate()
        this.safeSendToRenderer('print-queue-updated')
        this.safeSendToRenderer('complete-order-processed', { ...order.given, moved_count })
      } else tell(this, 'completeMiss', 'info', order, { removed_count: 0 })
      this.completeDedup.mark(order.id, order.sn)
    } catch (error) {
      console.error(`[${COMPLETE}] 处理完成通知失败:`, error)
      this.completeDedup.rollback(order.id, order.sn)
    }
  },

  /** The reprint itself comes as an order of its own. */
  async handleReprintNotification(this: Client, notice: Frame): Promise<void> {
    const { type, order_id, order_sn } = notice
    const action = notice.action_type || type
    console.log(
      `[${REPRINT}] 收到通知: type=${type}, action=${action}, order_id=${order_id}, order_sn=${order_sn}`,
    )
    const order = orderOf(notice, REPRINT)
    if (!order) return
    if (action !== 'reprint_receive') return withdrawReprint(this, notice, order)
    this.cancelDedup.clear(order.id, order.sn)
    this.completeDedup.clear(order.id, order.sn)
    this.notifyQueueUpdate()
    this.safeSendToRenderer('print-queue-updated')
    tell(this, 'reprintReceived', 'success', order)
  },
}

async function withdrawReprint(client: Client, notice: Frame, order: NoticeOrder) {
  try {
    withdraw(client, notice)
    const removed_count = await remove(client, order, REPRINT)
    if (!removed_count) return console.log(`[${REPRINT}] 未找到匹配任务: ${inWords(order)}`)
    tell(client, 'reprintRemoved', 'warning', order, { removed_count })
    client.notifyQueueUpdate()
    client.safeSendToRenderer('print-queue-updated')
  } catch (error) {
    console.error(`[${REPRINT}] 处理通知失败:`, error)
  }
}

/** What has not reached the queue yet does not come there any more. */
function withdraw(client: Client, notice: Frame) {
  client.offlineMessages.withdraw(notice)
  for (const intake of client._intakes) {
    if (isWithdrawnBy({ ...intake.message }, notice)) intake.stop('withdrawn')
  }
}

/** Takes all that is here of the order out of the queue and the records. */
async function remove(client: Client, { id, sn }: NoticeOrder, logTag: string) {
  const order = { orderIdStr: id, orderSnStr: sn, logTag }
  const { removedCount } = await client.queueStore.removeMatched({
    ...order,
    onMatched: () => true,
  })
  return removedCount
}

type Happening =
  'reprintReceived' | 'reprintRemoved' | 'cancelMiss' | 'cancelled' | 'completeMiss' | 'completed'

/** A pop-up that cannot be shown changes nothing about the order. */
function tell(
  { floatingNotification }: Client,
  what: Happening,
  kind: NoticeKind,
  { id, sn, given }: NoticeOrder,
  details: { removed_count?: number; moved_count?: number } = {},
) {
  const count = details.removed_count ?? details.moved_count ?? 0
  const text = (part: 'Title' | 'Body') => t(`main.ws.${what}${part}`, { sn: sn || id, count })
  try {
    const data = { ...given, ...details }
    floatingNotification?.showNotification(text('Title'), text('Body'), data, kind)
  } catch (error) {
    console.warn('[WebSocket] no pop-up:', error)
  }
}
