import type { CloudId } from '../../src/shared/records/cloud'
import type { OrderItem, PrintTask } from '../../src/shared/records/print-task'
import type { ArchiveEntry, QueueBoard, RecordType } from '../../src/shared/records/queue-data'
import { t } from '../i18n'

/** The print board's view of a task or of a record. */
export interface PrintJob {
  id: CloudId
  order_id?: CloudId
  order_sn?: CloudId
  orderNo?: string
  fileName: string
  filePath?: string
  fileSize?: number
  /** partly printed jobs are `completed`, too: `record` tells them apart */
  status: 'received' | 'processing' | 'completed' | 'failed'
  /** the records list that holds a finished job */
  record?: RecordType
  printerName?: string
  copies: number
  progress: number
  totalPages?: number
  createdAt: string
  completedAt?: string
  archivedAt?: string
  error?: string
  isPriority: boolean
  isAutoTask: boolean
  isManualRetry: boolean
  items: OrderItem[]
  pickup_code?: string
  target_printer?: string
  /** 2 is a photo job */
  printer_type?: number
  isCooldown: boolean
  cooldownTime: number
  is_reprint: boolean
  add_time?: string
}

type Source = Partial<PrintTask & ArchiveEntry> & Record<string, unknown>

export function convertToPrintJob(task: PrintTask | ArchiveEntry): PrintJob {
  const source = task as Source
  /** the first source that is neither absent nor empty */
  const first = <Value>(...names: string[]) => {
    for (const name of names) if (source[name]) return source[name] as Value
    return undefined
  }
  // Order numbers can be numbers; the search reads texts.
  const words = (...names: string[]) => {
    const value = first<CloudId>(...names)
    return value === undefined ? undefined : String(value)
  }
  return {
    id: first<CloudId>('id', 'order_id') ?? 0,
    order_id: first('order_id'),
    order_sn: first('order_sn'),
    orderNo: words('orderNo', 'order_sn', 'order_no'),
    fileName: words('fileName', 'file_name', 'originalName') ?? t('print.unknownFile'),
    filePath: first('filePath', 'file_path'),
    fileSize: first('fileSize', 'file_size'),
    status: first('status') ?? 'received',
    printerName: words('target_printer_alias', 'printerName', 'target_printer', 'targetPrinter'),
    copies: first('copies') ?? 1,
    progress: first('progress') ?? 0,
    totalPages: first('totalPages', 'total_pages'),
    createdAt: first('createdAt', 'create_time') ?? new Date().toISOString(),
    completedAt: first('completedAt', 'end_time'),
    archivedAt: first('archivedAt'),
    error: first('error'),
    isPriority: Boolean(first('isPriority', 'priority')),
    isAutoTask: Boolean(first('isAutoTask', 'auto')),
    isManualRetry: Boolean(first('isManualRetry')),
    items: first('items') ?? [],
    pickup_code: words('pickup_code', 'pickupCode'),
    target_printer: words('target_printer', 'targetPrinter'),
    printer_type: (source.printer_type ?? source.printerType) as number | undefined,
    isCooldown: Boolean(first('isCooldown')),
    cooldownTime: first('cooldownTime') ?? 0,
    is_reprint: Boolean(first('is_reprint')),
    add_time: first('add_time', 'added_at'),
  }
}

const listed = (entries: ArchiveEntry[], status: PrintJob['status'], record: RecordType) =>
  entries.map((entry) => ({ entry, status, record }))

/** The records can hold thousands: only those that the board keeps become jobs. */
export const finishedJobs = (
  success: ArchiveEntry[] = [],
  partial: ArchiveEntry[] = [],
  failed: ArchiveEntry[] = [],
): PrintJob[] =>
  newestOf(
    [
      ...listed(success, 'completed', 'success'),
      ...listed(partial, 'completed', 'partial'),
      ...listed(failed, 'failed', 'failed'),
    ],
    ({ entry }) => timeOf(entry),
  ).map(({ entry, status, record }) => ({ ...convertToPrintJob(entry), status, record }))

/** A task of the queue, in one of the states that the board knows. */
export function queuedJob(task: PrintTask, known: PrintJob['status'][]): PrintJob {
  const status = known.find((state) => state === task.status) ?? 'received'
  return { ...convertToPrintJob(task), status }
}

export const jobsOfBoard = ({
  received = [],
  completed,
  partialCompleted,
  failed,
}: Partial<QueueBoard>): PrintJob[] =>
  withinBounds([
    ...received.map((task) => queuedJob(task, ['processing'])),
    ...finishedJobs(completed, partialCompleted, failed),
  ])

const MOST_FINISHED = 500
export const isFinished = ({ status }: PrintJob) => status === 'completed' || status === 'failed'

const timeOf = (job: Pick<Source, 'completedAt' | 'archivedAt' | 'createdAt'>) => {
  const { end_time, create_time } = job as Record<string, string | undefined>
  const time = job.completedAt || end_time || job.archivedAt || job.createdAt || create_time
  return time ? Date.parse(time) || 0 : Date.now()
}

/** Something of it did not come out, and a person must see to it. */
export const isFault = ({ status, record }: Pick<PrintJob, 'status' | 'record'>) =>
  status === 'failed' || record === 'partial'

/** Of too many finished ones the newest stay. */
function newestOf<Finished>(all: Finished[], time: (one: Finished) => number): Finished[] {
  if (all.length <= MOST_FINISHED) return all
  return all
    .map((one) => ({ one, time: time(one) }))
    .sort((a, b) => b.time - a.time)
    .slice(0, MOST_FINISHED)
    .map(({ one }) => one)
}

export function withinBounds(jobs: PrintJob[]): PrintJob[] {
  const finished = jobs.filter(isFinished)
  if (finished.length <= MOST_FINISHED) return jobs
  return [...jobs.filter((job) => !isFinished(job)), ...newestOf(finished, timeOf)]
}
