import { idText } from '../../shared/checked-values'
import type { OrderData } from '../../shared/records/order-data'
import type { OrderFrame } from './order-frames'

const MAX_PROCESSED_IDS = 1000
const DROPPED_AT_ONCE = 100

/** Tells the messages of the order server apart. */
export class KnownMessages {
  /** notices that were handled while the link was up */
  readonly processedMessageIds = new Set<string>()
  /** how many messages came without a time */
  private untimed = 0

  isMessageProcessed(message: OrderFrame): boolean {
    return (
      Boolean(message.order_id) && this.processedMessageIds.has(this.generateMessageId(message))
    )
  }

  recordProcessedMessage(message: OrderFrame): void {
    if (!message.order_id) return
    this.processedMessageIds.add(this.generateMessageId(message))
    if (this.processedMessageIds.size <= MAX_PROCESSED_IDS) return
    for (const oldest of [...this.processedMessageIds].slice(0, DROPPED_AT_ONCE)) {
      this.processedMessageIds.delete(oldest)
    }
  }

  /** A message without a time equals no other. */
  generateMessageId({ type, order_id, timestamp }: OrderFrame): string {
    const time = idText(timestamp) || `${Date.now()}.${++this.untimed}`
    return [idText(type) || 'unknown', idText(order_id) || 'unknown', time].join('_')
  }

  /** Also tells apart what was sent at the same time: the parts of an order, and notices without an id. */
  protected nameOf(message: OrderFrame): string {
    const { group_id } = (message.order_data ?? {}) as OrderData
    return [this.generateMessageId(message), idText(group_id), idText(message.order_sn)].join('#')
  }
}
