import type { MessageKey } from '../../i18n/catalogue-keys'
import { t } from '../../shared/messages'
import type { OrderData, OrderFileInfo, OrderLine } from '../../shared/records/order-data'
import { completeFile } from './file-entry'

/** The cloud's words for states, papers and the like, and the texts that the operator reads. */
const TRANSLATION_KEYS: Record<string, MessageKey> = {
  received: 'main.order.received',
  processing: 'main.order.processing',
  completed: 'main.order.completed',
  failed: 'main.order.failed',
  cancelled: 'main.order.cancelled',
  photo: 'main.order.photo',
  document: 'main.order.document',
  pdf: 'main.order.pdf',
  image: 'main.order.image',
  letter: 'main.order.letter',
  legal: 'main.order.legal',
  tabloid: 'main.order.tabloid',
  a6: 'main.order.a6',
  b4: 'main.order.b4',
  b5: 'main.order.b5',
  portrait: 'main.order.portrait',
  landscape: 'main.order.landscape',
  color: 'main.order.color',
  monochrome: 'main.order.monochrome',
  grayscale: 'main.order.grayscale',
  draft: 'main.order.draft',
  normal: 'main.order.normal',
  high: 'main.order.high',
  ordered: 'main.order.ordered',
  paid: 'main.order.paid',
  ready_to_print: 'main.order.readyToPrint',
  printing: 'main.order.printing',
  printed: 'main.order.printed',
  delivered: 'main.order.delivered',
}
/** These are read as they are written. */
const NAMED_PAPERS = ['a3', 'a4', 'a5']
const FIELDS = ['status', 'type', 'paper_size', 'orientation', 'color_mode', 'quality']

type Members = Record<string, unknown>
const isObject = (value: unknown): value is Members => typeof value === 'object' && value !== null

/** Gives copies of an order's data whose enumerated values carry texts in the current language. */
export class OrderLocalizer {
  resolveText(value: unknown): string | undefined {
    const word = String(value)
    if (NAMED_PAPERS.includes(word)) return word
    const key = Object.hasOwn(TRANSLATION_KEYS, word) ? TRANSLATION_KEYS[word] : undefined
    return (key && t(key)) || undefined
  }

  localizeOrderData(orderData: OrderData): OrderData {
    if (!isObject(orderData)) return orderData
    const copy = this.addTexts(structuredClone(orderData), FIELDS)
    const each = <Entry>(list: unknown, change: (entry: Entry) => Entry) =>
      Array.isArray(list) ? list.map(change) : list
    for (const name of ['items', 'order_items']) {
      if (name in copy)
        copy[name] = each<OrderLine>(copy[name], (line) => this.localizeOrderItem(line))
    }
    if ('files' in copy) {
      const files = each<OrderFileInfo>(copy.files, (file) => this.localizeFileData(file))
      copy.files = files as OrderFileInfo[]
    }
    return copy
  }

  localizeOrderItem(item: OrderLine): OrderLine {
    return isObject(item) ? this.addTexts({ ...item }, FIELDS) : item
  }

  localizeFileData(file: OrderFileInfo): OrderFileInfo {
    return isObject(file) ? completeFile(this.addTexts({ ...file }, ['type'])) : file
  }

  private addTexts<Entry extends Members>(entry: Entry, fields: string[]): Entry {
    for (const field of fields) {
      const text = entry[field] ? this.resolveText(entry[field]) : undefined
      if (text) Object.assign(entry, { [`localized_${field}`]: text })
    }
    return entry
  }
}
