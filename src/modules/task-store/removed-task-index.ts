import type { PrintTask } from '../../shared/records/print-task'
import { readJsonFile } from '../../shared/state-file'
import { CoalescedFile } from '../base/coalesced-file'

const MAX_ENTRIES = 200

interface RemovedTaskIndexEntry {
  order_id?: number | string
  order_sn: number | string
  target_printer: string
}

/** The last 200 tasks that left the queue by removal, for whoever looks into a missing print. */
export class RemovedTaskIndex {
  private entries: RemovedTaskIndexEntry[] | undefined
  readonly file: CoalescedFile

  constructor(path: string | null) {
    this.file = new CoalescedFile(path, () => JSON.stringify(this.entries))
  }

  add(task: PrintTask) {
    this.entries ??= this.load()
    this.entries.push({
      order_id: task.order_id,
      order_sn: task.order_sn || task.order_no || '',
      target_printer: task.target_printer || task.target_printer_alias || '',
    })
    this.entries.splice(0, this.entries.length - MAX_ENTRIES)
    if (this.file.path) this.file.noteChange()
  }

  private load(): RemovedTaskIndexEntry[] {
    const reading = this.file.path && readJsonFile(this.file.path)
    if (!reading || reading.state === 'missing') return []
    if (reading.state === 'read' && Array.isArray(reading.value)) return reading.value
    console.error('[UnifiedQueueManager] The index of removed tasks starts anew:', reading)
    return []
  }
}
