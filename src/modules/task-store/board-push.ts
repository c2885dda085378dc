import type { BrowserWindow } from 'electron'
import type { QueueData, RecordsData } from '../../shared/records/queue-data'
import { safeSendToRenderer } from '../base/safe-send'

const SHORTEST_PAUSE_MS = 150
/** An order can have thousands of lines, and each push copies them: so many times what the last one took. */
const PAUSE_BY_COST = 20

/** More than this, and others have to get their turn before the next one. */
const LONG_MESSAGE_MS = 50

type List = 'queue' | 'records'

/**
 * Tells the page of changed lists, at once or after a pause when it was told only just now. Lists that
 * changed together go out together, so that no task is seen in both of them or in neither.
 */
export class BoardPush {
  window: BrowserWindow | null = null
  private readonly due = new Set<List>()
  private readonly lastSent = { queue: 0, records: 0 }
  private timer: NodeJS.Timeout | undefined
  private pause = SHORTEST_PAUSE_MS

  constructor(private readonly store: { getQueueData(): QueueData; getRecords(): RecordsData }) {}

  request(...lists: List[]) {
    for (const list of lists) this.due.add(list)
    const now = Date.now()
    if (lists.every((list) => now - this.lastSent[list] >= this.pause)) this.sendDue()
    else this.timer ??= setTimeout(() => this.sendDue(), this.pause).unref()
  }

  private sendDue() {
    clearTimeout(this.timer)
    this.timer = undefined
    const { window, due } = this
    if (window && !window.isDestroyed()) {
      const startedAt = performance.now()
      this.send(window, due.has('queue'), due.has('records'))
      const cost = performance.now() - startedAt
      this.pause = Math.max(SHORTEST_PAUSE_MS, cost * PAUSE_BY_COST)
      for (const list of due) this.lastSent[list] = Date.now()
    }
    due.clear()
  }

  private send(window: BrowserWindow, hasQueueChanged: boolean, haveRecordsChanged: boolean) {
    const records = haveRecordsChanged ? this.store.getRecords() : undefined
    const queue = { ...this.store.getQueueData(), ...(records && { records }) }
    const startedAt = performance.now()
    if (hasQueueChanged) safeSendToRenderer(window, 'auto-print-queue-updated', queue)
    if (!records) return
    const sendRecords = () => safeSendToRenderer(window, 'print-records-updated', records)
    // The page has them already: in a turn of its own, a long message does not hold up the program twice as long.
    if (performance.now() - startedAt > LONG_MESSAGE_MS) setTimeout(sendRecords, 50).unref()
    else sendRecords()
  }
}
