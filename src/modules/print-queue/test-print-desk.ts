import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { app } from 'electron'
import { expect, vi } from 'vitest'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { RECORD_TYPES } from '../../shared/records/queue-data'
import { delay } from '../../shared/time-limit'
import { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { MemoryDisk } from '../test-tools/memory-disk'
import { silence } from '../test-tools/silence'
import { hasHung } from './jobs/submit-end'
import type { JobConfirmResult, PrintSubmitResult } from './types'

export const PRINTER = 'Front Desk Laser'

export const item = (order_item_id: string, more: Partial<OrderItem> = {}): OrderItem => ({
  order_item_id,
  print_url: `/orders/${order_item_id}.pdf`,
  status: 'received',
  ...more,
})
export const cover = { pickup_code_local_path: '/orders/pickup_code.pdf' }

/** Begins a test, on a clock and a disk of its own. */
export function openPrintDesk() {
  vi.useFakeTimers()
  silence()
  const folder = app.getPath('userData')
  const disk = new MemoryDisk(folder)
  const desk = new PrintDesk()
  desk.handler.queueManager?.syncQueueData([])
  desk.handler.queueManager?.syncRecordsData({})
  desk.onReport = ({ order_item_id, status, print_started_time }) => {
    // What never went to the printer cannot print twice.
    if (!print_started_time) return
    const { queue } = JSON.parse(disk.read(path.join(folder, 'print-queue.json')))
    const items: OrderItem[] = queue.flatMap((task: PrintTask) => task.items ?? [])
    const stored = items.find((each) => each.order_item_id === order_item_id)
    if (stored && stored.status !== status)
      desk.amiss.push(`${order_item_id} was not ${status} on disk`)
  }
  return desk
}

export function closePrintDesk(desk: PrintDesk) {
  vi.useRealTimers()
  vi.restoreAllMocks()
  expect(desk.amiss).toEqual([])
}

/** How the printer takes one file: refusals of the first attempts, then the end of its job. */
export interface Fate {
  refusals?: Extract<PrintSubmitResult, { success: false }>[]
  end?: JobConfirmResult
}

/**
 * A print queue handler with its real store, whose files, gate, printer and cloud answer as a test wishes.
 * What they are asked and told stands in the lists.
 */
export class PrintDesk {
  readonly handler = new AutoPrintQueueHandlerV2()
  /** by file name; all documents in one are "merged" */
  readonly fates: Record<string, Fate> = {}
  /** every attempt, with its settings */
  readonly submitted: string[] = []
  /** the documents of the merged one */
  merged: string[] = []
  readonly reports: string[] = []
  /** what the cloud was told has to reach the page, too */
  private readonly eventsDue: string[] = []
  private readonly events: string[] = []
  /** what may never happen, whatever a test is about */
  readonly amiss: string[] = []
  readonly counted: string[] = []
  /** how often the page heard that nothing prints any more */
  idleNotices = 0
  /** somebody waits for the printer to be well again */
  isWatched = true
  onPrint = (_documents: string[]) => {}
  onReport = (_item: OrderItem, _task: PrintTask) => {}

  constructor() {
    const { handler } = this
    const report = async (item: OrderItem, task: PrintTask, status: string) => {
      const { order_item_id: id, error_type } = item
      this.reports.push([id, status, error_type].filter(Boolean).join(' '))
      this.eventsDue.push(`${id} ${EVENTS[status]}`)
      if (status !== 'processing') this.onReport(item, task)
      return { code: 200 }
    }
    const neighbours: Partial<AutoPrintQueueHandlerV2> = {
      notifyCurrentProcessingTask: async (taskId) => {
        if (!taskId) this.idleNotices++
      },
      notifyOrderItemStatusChanged: (_task, item, event) => {
        this.events.push(`${item.order_item_id} ${event}`)
      },
      updateOrderItemStatusViaApi: report,

      _isAbnormalMonitorActive: () => this.isWatched,
      _resolvePrinterHealthGate: async () => ({ pass: true, status: 'normal' }),
      _recordPrintSuccess: () => void this.counted.push('success'),
      _recordPrintFailure: (_printer, type) => void this.counted.push(`${type}`),
      _triggerPrinterAlert: (_printer, type) => void this.counted.push(`${type} alert`),

      _validateOnePrintFile: async (orderItem, itemIndex) => {
        const { print_url: filePath = '', copy_num: copies = 1 } = orderItem
        const errorMessage = 'gone'
        return filePath.includes('missing')
          ? { error: { orderItem, itemIndex, errorCode: 'gone', errorMessage, detectedAt: '' } }
          : {
              valid: {
                orderItem,
                itemIndex,
                filePath,
                copies,
                pageCount: 1,
                fileSize: 1,
                status: 'valid',
              },
            }
      },
      _mergePdfFiles: async (files, mergedPath) => {
        this.merged = files.map(({ filePath }) => nameOf(filePath))
        fs.writeFileSync(mergedPath, '')
        return { success: true, mergedPath }
      },

      _submitPrintJob: async (file, _printer, ...settings) => {
        this.submitted.push([nameOf(file), ...settings.slice(0, 4)].join(' ').trimEnd())
        const refusal = this.fates[nameOf(file)]?.refusals?.shift()
        if (hasHung(refusal?.end)) await delay(60_000)
        if (refusal) return refusal
        this.onPrint(nameOf(file) === 'merged' ? this.merged : [nameOf(file)])
        // What follows finds the job by this set.
        const submitSnapshotIds = Object.assign(new Set<number>(), { file })
        return { success: true, submitSnapshotIds, jobEntered: { entered: true } }
      },
      _confirmPrintJobAfterSubmit: async (_printer, before) =>
        this.fates[nameOf((before as unknown as { file: string }).file)]?.end ?? {
          confirmed: true,
        },
    }
    Object.assign(handler, neighbours)
  }

  /** Has a queued task printed as its printer's loop does, to the end of what happens in the background. */
  async print(order: Partial<PrintTask>) {
    const { handler } = this
    const more = { order_id: 7, target_printer: PRINTER, total_items: order.items?.length }
    const queued: PrintTask = { id: 't', ...more, ...order }
    await Promise.all([handler.queueManager?.addTask(queued), vi.advanceTimersByTimeAsync(100)])
    const task = structuredClone(queued)
    handler._heldTasks.hold(PRINTER, task)
    const queueData = handler.readQueueFile(false)
    const running = handler.executePrintTaskWithQueue(0, task, queueData, PRINTER)
    await vi.advanceTimersByTimeAsync(200_000)
    const result = await running
    this.amiss.push(...takeTemporaryFiles())
    // Several items with one id have one report.
    expect(new Set(this.events)).toEqual(new Set(this.eventsDue))
    return { task, result, end: await result.confirmPromise }
  }

  /** Where the store keeps a task, and how its items stand there. */
  find(id: string) {
    const store = this.handler.queueManager
    const records = store?.getRecords()
    const list = RECORD_TYPES.find((type) => records?.[type].some((entry) => entry.id === id))
    const task = list ? records?.[list].find((entry) => entry.id === id) : store?.getTask(id)
    return { list: list ?? (task ? 'queue' : 'nowhere'), items: task?.items?.map(stateOf) }
  }
}

const EVENTS: Record<string, string> = {
  processing: 'item_printing',
  completed: 'item_completed',
  failed: 'item_failed',
}

/** Temporary files are called by what made them. */
const nameOf = (file: string) => path.parse(file).name.replace(/^(merged|processed)_.*/, '$1')

const stateOf = ({ status, error_type, error_message }: OrderItem) =>
  [status, error_type, error_message].filter(Boolean).join(' ')

function takeTemporaryFiles() {
  return ['processed-pdfs', 'merged-prints'].flatMap((name) => {
    const folder = path.join(os.tmpdir(), name)
    const files = fs.existsSync(folder) ? fs.readdirSync(folder) : []
    fs.rmSync(folder, { recursive: true, force: true })
    return files
  })
}
