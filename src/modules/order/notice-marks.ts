import path from 'node:path'
import { JoinedFile } from '../base/joined-file'

const MAX_CACHE_SIZE = 5000

/** The orders whose notice of one kind was handled: a copy must not tell the operator that nothing was found. */
class NoticeMarks {
  /** ids and numbers of orders, the oldest first */
  readonly processed = new Set<string>()
  private readonly file: JoinedFile

  constructor(readonly filePath: string | null = null) {
    this.file = new JoinedFile(filePath, {
      text: () => JSON.stringify([...this.processed]),
      join: (stored) => this.join(stored),
      logDamage: (damage) => console.warn('[OrderDedup]', damage),
    })
  }

  isProcessed(orderId: string, orderSn: string): boolean {
    return [orderId, orderSn].some((key) => key !== '' && this.processed.has(key))
  }

  mark(orderId: string, orderSn: string): void {
    for (const key of [orderId, orderSn]) if (key) this.processed.add(key)
    for (const oldest of this.processed) {
      if (this.processed.size <= MAX_CACHE_SIZE) break
      this.processed.delete(oldest)
    }
    this.save()
  }

  clear(orderId: string, orderSn: string): void {
    for (const key of [orderId, orderSn]) this.processed.delete(key)
    this.save()
  }

  /** The notice was not handled after all: the next one of its kind counts. */
  rollback(orderId: string, orderSn: string): void {
    this.clear(orderId, orderSn)
  }

  /** The last write, at once: from now on the file belongs to the next client. */
  flushSave(): void {
    this.file.end()
  }

  private save() {
    if (this.filePath) this.file.noteChange()
  }

  /** What the file holds is older than what memory has. */
  private join(stored: unknown) {
    const since = [...this.processed]
    this.processed.clear()
    const keys = Array.isArray(stored) ? stored : []
    for (const key of [...keys, ...since]) {
      if (typeof key === 'string' && key) this.processed.add(key)
    }
  }
}

export class CancelDedup extends NoticeMarks {}
export class CompleteDedup extends NoticeMarks {}

const beside = (queuePath: string | null, name: string) =>
  queuePath && path.join(path.dirname(queuePath), name)

export const getCancelledOrdersFilePath = (queuePath: string | null) =>
  beside(queuePath, 'cancelled-orders.json')
export const getCompletedOrdersFilePath = (queuePath: string | null) =>
  beside(queuePath, 'completed-orders.json')
