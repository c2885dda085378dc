/*
 * Turns queue tasks and archived records, whose fields come under several names, into the one form
 * that the board shows. `convertToPrintJob` reads a single entry; `queuedJobs` and `finishedJobs`
 * call it and then set the status themselves, from the states allowed or from the list that held
 * the entry. `jobsOfBoard` puts the queue first and the records after it. Finished jobs are held
 * to 500: `finishedJobs` trims before it converts, `withinBounds` trims the joined list.
 */
import type { CloudId } from '../../src/shared/records/cloud'
import type { OrderItem, PrintTask } from '../../src/shared/records/print-task'
import type { ArchiveEntry, QueueBoard, RecordType } from '../../src/shared/records/queue-data'
import { t } from '../i18n'
import { readerOf, recordsIn } from './record-reader'

/** The print board's view of a task or of a record. */
export interface PrintJob {
  /**
   * Falls back to the order's id, then to 0.
   */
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

const ITEM_STATES: OrderItem['status'][] = ['received', 'processing', 'completed', 'failed']

/**
 * The spread keeps fields not named here, while the named ones are replaced by a readable value or
 * undefined. An `error_message` of 17 becomes '17', an object as `product_name` becomes undefined,
 * and so does a status outside `ITEM_STATES`.
 */
function readItem(item: OrderItem): OrderItem {
  const { word, count } = readerOf(item)
  return {
    ...item,
    // Some orders name and count their files in another way.
    ...{ name: word('name'), pages: word('pages') },
    product_name: word('product_name'),
    shrink: word('shrink'),
    page_total: word('page_total'),
    page_range: word('page_range'),
    copy_num: count('copy_num'),
    status: ITEM_STATES.find((state) => state === item.status),
    error_message: word('error_message'),
  }
}

/**
 * Names are tried in the order given, and the first that says something wins: an empty `orderNo`
 * with `order_sn` 2606110909226 gives '2606110909226'. The status is passed on as any text here,
 * so callers that need a known state must set it afterwards. A job without a creation time gets
 * the present one.
 */
export function convertToPrintJob(task: PrintTask | ArchiveEntry): PrintJob {
  const { word, id, count, isSet } = readerOf(task)
  return {
    id: id('id', 'order_id') ?? 0,
    order_id: id('order_id'),
    order_sn: id('order_sn'),
    orderNo: word('orderNo', 'order_sn', 'order_no'),
    fileName: word('fileName', 'file_name', 'originalName') ?? t('print.unknownFile'),
    filePath: word('filePath', 'file_path'),
    fileSize: count('fileSize', 'file_size'),
    status: (word('status') as PrintJob['status'] | undefined) ?? 'received',
    printerName: word('target_printer_alias', 'printerName', 'target_printer', 'targetPrinter'),
    copies: count('copies') ?? 1,
    progress: count('progress') ?? 0,
    totalPages: count('totalPages', 'total_pages'),
    createdAt: word('createdAt', 'create_time') ?? new Date().toISOString(),
    completedAt: word('completedAt', 'end_time'),
    archivedAt: word('archivedAt'),
    error: word('error'),
    isPriority: isSet('isPriority', 'priority'),
    isAutoTask: isSet('isAutoTask', 'auto'),
    isManualRetry: isSet('isManualRetry'),
    items: recordsIn(task.items).map(readItem),
    pickup_code: word('pickup_code', 'pickupCode'),
    target_printer: word('target_printer', 'targetPrinter'),
    printer_type: count('printer_type', 'printerType') ?? 0,
    isCooldown: isSet('isCooldown'),
    cooldownTime: count('cooldownTime') ?? 0,
    is_reprint: isSet('is_reprint'),
    add_time: word('add_time', 'added_at'),
  }
}

/**
 * Pairs the raw entry with what its list says about it, leaving the conversion until after the
 * trimming.
 */
const listed = (
  entries: ArchiveEntry[] | undefined,
  status: PrintJob['status'],
  record: RecordType,
) => recordsIn(entries).map((entry) => ({ entry, status, record }))

/** The records can hold thousands: only those that the board keeps become jobs. */
export const finishedJobs = (
  success?: ArchiveEntry[],
  partial?: ArchiveEntry[],
  failed?: ArchiveEntry[],
): PrintJob[] =>
  newestOf(
    [
      ...listed(success, 'completed', 'success'),
      ...listed(partial, 'completed', 'partial'),
      ...listed(failed, 'failed', 'failed'),
    ],
    ({ entry }) => timeOf(entry),
  ).map(({ entry, status, record }) => ({ ...convertToPrintJob(entry), status, record }))

/** The tasks of the queue, each in one of the states that the board knows. */
export const queuedJobs = (queue: PrintTask[] | undefined, known: PrintJob['status'][]) =>
  recordsIn(queue).map((task): PrintJob => {
    // A state outside `known` shows as 'received', for example 'queuing'.
    const status = known.find((state) => state === task.status) ?? 'received'
    return { ...convertToPrintJob(task), status }
  })

/**
 * A snapshot's queue may say 'processing' and nothing else; other states there become 'received'.
 */
export const jobsOfBoard = ({
  received,
  completed,
  partialCompleted,
  failed,
}: Partial<QueueBoard>): PrintJob[] =>
  withinBounds([
    ...queuedJobs(received, ['processing']),
    ...finishedJobs(completed, partialCompleted, failed),
  ])

const MOST_FINISHED = 500
/**
 * Partly printed jobs count too, as their status is 'completed'.
 */
export const isFinished = ({ status }: PrintJob) => status === 'completed' || status === 'failed'

/**
 * Serves raw entries and converted jobs alike, hence both spellings. The end of the job is
 * preferred to its archiving, and that to its creation.
 */
const timeOf = (job: Pick<ArchiveEntry | PrintJob, 'completedAt' | 'archivedAt' | 'createdAt'>) => {
  const { end_time, create_time } = job as Record<string, string | undefined>
  const time = job.completedAt || end_time || job.archivedAt || job.createdAt || create_time
  // A date that cannot be parsed gives 0 and sorts as the oldest, so it is dropped first. A job
  // with no date at all counts as happening now and stays.
  return time ? Date.parse(time) || 0 : Date.now()
}

/** Something of it did not come out, and a person must see to it. */
export const isFault = ({ status, record }: Pick<PrintJob, 'status' | 'record'>) =>
  status === 'failed' || record === 'partial'

/** Of too many finished ones the newest stay. */
function newestOf<Finished>(all: Finished[], time: (one: Finished) => number): Finished[] {
  // Up to 500 the given order stands; from 501 on the result is sorted, newest first. The time is
  // worked out once per entry, before the sort compares it.
  if (all.length <= MOST_FINISHED) return all
  return all
    .map((one) => ({ one, time: time(one) }))
    .sort((a, b) => b.time - a.time)
    .slice(0, MOST_FINISHED)
    .map(({ one }) => one)
}

/**
 * Unfinished jobs are not counted or dropped: 3 of them with 501 finished give 503, the unfinished
 * ones in front.
 */
export function withinBounds(jobs: PrintJob[]): PrintJob[] {
  const finished = jobs.filter(isFinished)
  if (finished.length <= MOST_FINISHED) return jobs
  return [...jobs.filter((job) => !isFinished(job)), ...newestOf(finished, timeOf)]
}
