import { isRecord } from '../../shared/checked-values'
import { JoinedFile } from '../base/joined-file'
import { KnownMessages } from './known-messages'
import {
  isOrder,
  isPushedAfter,
  isReplacedBy,
  isWithdrawnBy,
  type OrderFrame,
} from './order-frames'

/** Older notices are no longer acted on; handled entries stay as history for as long. */
export const MAX_AGE_FOR_NON_ORDER_MS = 24 * 60 * 60 * 1000
const HISTORY_SIZE = 100
/** Of notices that will come again: a link can last for months. */
const MAX_HEARD = 1000

export interface OfflineMessage {
  id: string
  originalMessage: OrderFrame
  receivedAt: string
  processed: boolean
  processedAt?: string
  /** why it was not handled */
  skippedReason?:
    | 'message_too_old'
    | 'already_in_queue'
    | 'already_in_records'
    | 'withdrawn'
    | 'replaced'
  /** a notice that was heard since the server's last answer */
  comesAgain?: true
}

export interface MessageListOptions {
  storagePath?: string | null
  /**
   * Told of an order that needs a receipt and no intake: it is here already, or was withdrawn on its way.
   */
  confirmReceipt?: (order: OrderFrame, isHere: boolean) => void
  /**
   * Told of each order and notice before anything else happens: what is on its way may be out of date. Not what
   * came over this link, when the message was missed before.
   */
  stopIntakes?: (message: OrderFrame, wasMissed: boolean) => void
}

/** The messages that are kept, in the order of their arrival, with their file. */
export class MessageList extends KnownMessages {
  messages: OfflineMessage[] = []
  lastMessageId: string | null = null
  /** the file belongs to the next client */
  isEnded = false
  protected readonly file: JoinedFile
  /** when the latest message came */
  private latestTime = 0

  constructor(protected readonly options: MessageListOptions) {
    super()
    this.file = new JoinedFile(options.storagePath ?? null, {
      text: () => {
        const { messages, lastMessageId } = this
        return JSON.stringify({ messages, lastMessageId, savedAt: new Date().toISOString() })
      },
      join: (stored) => this.join(stored),
      logDamage: (damage) => console.error('[OfflineMessages]', damage),
    })
  }

  /** Another program has held the file since the start: nobody knows what was heard. */
  get isUnread(): boolean {
    return this.file.isUnread
  }

  get isUnsaved(): boolean {
    return this.file.isUnsaved
  }

  /** Tries once more to read and to write. */
  async flush(): Promise<void> {
    await this.file.flush()
  }

  protected keep(message: OrderFrame, wasMissed = false): OfflineMessage {
    this.outdate(message, wasMissed)
    return this.store(message)
  }

  protected store(message: OrderFrame): OfflineMessage {
    const id = `offline_${Date.now()}_${Math.random().toString(36).slice(2, 11)}`
    const entry = { id, originalMessage: message, receivedAt: this.nextTime(), processed: false }
    this.messages.push(entry)
    this.lastMessageId = id
    this.save()
    return entry
  }

  /** No two messages have the same time: an order and its cancellation must keep their order. */
  private nextTime() {
    this.latestTime = Math.max(Date.now(), this.latestTime + 1)
    return new Date(this.latestTime).toISOString()
  }

  /** What came of an order before this message, and is not in the queue yet, prints no more, or only once. */
  protected outdate(message: OrderFrame, wasMissed = false) {
    this.options.stopIntakes?.(message, wasMissed)
    this.withdraw(
      (order) => isWithdrawnBy(order, message) && !(wasMissed && isPushedAfter(order, message)),
    )
    for (const entry of this.messages) {
      if (entry.processed || !isReplacedBy(entry.originalMessage, message)) continue
      // Without a receipt: README.md tells why.
      this.finish(entry, 'replaced')
    }
  }

  /** Orders that wait here are not to be printed any more. */
  withdraw(isMeant: (order: OrderFrame) => boolean): void {
    for (const entry of this.messages) {
      const { processed, originalMessage: order } = entry
      if (!processed && isOrder(order) && isMeant(order)) this.finish(entry, 'withdrawn')
    }
  }

  /** The receipt is all that is owed of an order that is here, or is not to be printed any more. */
  protected finish(entry: OfflineMessage, skippedReason?: OfflineMessage['skippedReason']) {
    entry.processed = true
    entry.processedAt = new Date().toISOString()
    if (skippedReason) entry.skippedReason = skippedReason
    this.save()
    if (skippedReason === 'withdrawn') this.options.confirmReceipt?.(entry.originalMessage, false)
  }

  /** Unhandled messages stay, however many there are; the others for a day, the last hundred of them. */
  protected compact() {
    const isRecent = ({ processedAt }: OfflineMessage) =>
      processedAt !== undefined && Date.now() - Date.parse(processedAt) <= MAX_AGE_FOR_NON_ORDER_MS
    const handled = this.messages.filter(({ processed }) => processed)
    this.messages = [
      ...this.messages.filter(({ processed }) => !processed),
      ...handled.filter(({ comesAgain }) => comesAgain).slice(-MAX_HEARD),
      ...handled.filter((entry) => !entry.comesAgain && isRecent(entry)).slice(-HISTORY_SIZE),
    ]
    this.save()
  }

  /** For a shop that starts anew: its predecessor's orders must not print. */
  clear(): void {
    this.messages = []
    this.lastMessageId = null
    this.save()
  }

  /** The last write, at once: from now on the file belongs to the next client. */
  flushSave(): void {
    if (this.isEnded) return
    this.file.end()
    this.isEnded = true
  }

  protected save() {
    if (this.options.storagePath && !this.isEnded) this.file.noteChange()
  }

  private join(stored: unknown) {
    const { messages, lastMessageId } = (stored ?? {}) as {
      messages?: OfflineMessage[]
      lastMessageId?: string | null
    }
    if (!Array.isArray(messages)) return
    const usable = messages.filter((entry) => isRecord(entry?.originalMessage))
    for (const { receivedAt } of usable) {
      this.latestTime = Math.max(this.latestTime, Date.parse(receivedAt) || 0)
    }
    // What memory has came later, whatever the clock said.
    for (const entry of this.messages) entry.receivedAt = this.nextTime()
    this.messages = [...usable, ...this.messages]
    this.lastMessageId ??= lastMessageId || null
  }
}
