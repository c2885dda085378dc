import type { CloudId } from '../../src/shared/records/cloud'
import { PRINTER_TYPE } from '../../src/shared/records/print-task'
import { t } from '../i18n'
import { isOn } from '../is-on'
import type { PrintJob } from '../stores/print-job'
import type { StorePrinter } from '../stores/printer'

/** What one printer has before it. */
export interface JobLane {
  printerName: string
  online: boolean
  isPhotoPrinter: boolean
  jobs: PrintJob[]
  /** Several at once: a printer gets its next order while the pages of the last still come out. */
  printingJobs: PrintJob[]
  activeJob: PrintJob | undefined
  queueJobs: PrintJob[]
  /** the place of each waiting job in its printer's queue, from 1: a search hides others, but moves none */
  places: Map<CloudId, number>
}

/** A lane's jobs from above to below. */
export const rowsOf = ({ printingJobs, queueJobs }: JobLane) => [...printingJobs, ...queueJobs]

export const isWaiting = ({ status }: PrintJob) => status === 'received' || status === 'processing'

/** Whether a job has the words that are searched for; all have none. */
export function matches({ orderNo, fileName, printerName }: PrintJob, keyword: string) {
  const words = keyword.trim().toLowerCase()
  return [orderNo, fileName, printerName].some((text) => text?.toLowerCase().includes(words))
}

const laneNameOf = ({ printerName }: PrintJob) => printerName || t('print.unnamedPrinter')

function placesOf(jobs: PrintJob[]) {
  const places = new Map<CloudId, number>()
  const lengths = new Map<string, number>()
  for (const job of jobs) {
    if (job.status !== 'received') continue
    const place = (lengths.get(laneNameOf(job)) ?? 0) + 1
    lengths.set(laneNameOf(job), place)
    places.set(job.id, place)
  }
  return places
}

/** One lane a printer, in the order of their first jobs. */
export function lanesOf(
  jobs: PrintJob[],
  printers: StorePrinter[],
  photoPrinters: StorePrinter[],
  /** what waits at all, when `jobs` are only those that were searched for */
  all = jobs,
): JobLane[] {
  const places = placesOf(all)
  const byPrinter = new Map<string, PrintJob[]>()
  for (const job of jobs) {
    const name = laneNameOf(job)
    const lane = byPrinter.get(name)
    if (lane) lane.push(job)
    else byPrinter.set(name, [job])
  }
  return [...byPrinter].map(([printerName, jobs]) => {
    const isPhotoPrinter = jobs.some(({ printer_type }) => printer_type === PRINTER_TYPE.PHOTO)
    const record = (isPhotoPrinter ? photoPrinters : printers).find(
      ({ alias, name }) => (alias || name) === printerName,
    )
    const printingJobs = jobs.filter(({ status }) => status === 'processing')
    return {
      printerName,
      online: !record || isOn(record.is_active),
      isPhotoPrinter,
      jobs,
      printingJobs,
      activeJob: printingJobs[0],
      queueJobs: jobs.filter(({ status }) => status === 'received'),
      places,
    }
  })
}
