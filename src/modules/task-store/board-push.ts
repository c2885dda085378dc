import type { BrowserWindow } from 'electron'
import { safeSendToRenderer } from '../../main/screen/safe-send'
import type { QueueData, RecordsData } from '../../shared/records/queue-data'

const DEBOUNCE_MS = 150

type List = 'queue' | 'records'

/**
 * Tells the page of changed lists, at once or within 150 ms when it was told only just now. Lists that
 * changed together go out together, so that no task is seen in both of them or in neither.
 */
export class BoardPush {
  window: BrowserWindow | null = null
  private readonly due = new Set<List>()
  private readonly lastSent = { queue: 0, records: 0 }
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly store: { getQueueData(): QueueData; getRecords(): RecordsData }) {}

  request(...lists: List[]) {
    for (const list of lists) this.due.add(list)
    const now = Date.now()
    if (lists.every((list) => now - this.lastSent[list] >= DEBOUNCE_MS)) this.sendDue()
    else this.timer ??= setTimeout(() => this.sendDue(), DEBOUNCE_MS).unref()
  }

  private sendDue() {
    clearTimeout(this.timer)
    this.timer = undefined
    const { window, store } = this
    if (window && !window.isDestroyed()) {
      for (const list of this.due) {
        if (list === 'queue') {
          safeSendToRenderer(window, 'auto-print-queue-updated', store.getQueueData())
        } else safeSendToRenderer(window, 'print-records-updated', store.getRecords())
        this.lastSent[list] = Date.now()
      }
    }
    this.due.clear()
  }
}
