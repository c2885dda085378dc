import type { MethodsOf } from '../../shared/attach-methods'
import { manualRetry } from './board/manual-retry'
import { queueEdit } from './board/queue-edit'
import { queueQuery } from './board/queue-query'
import { fileProcess } from './files/file-process'
import { htmlToPdf } from './files/html-to-pdf'
import { missingFiles } from './files/missing-files'
import { printPreparation } from './files/print-preparation'
import { jobTracking } from './jobs/job-tracking'
import { printSubmit } from './jobs/print-submit'
import { mergedPrinting } from './merged-printing'
import { oneByOnePrinting } from './one-by-one-printing'
import { gateGroups } from './printer-gate'
import { printerLoop } from './printer-loop'
import { queueLifecycle } from './queue-lifecycle'
import { archiveStats } from './records/archive-stats'
import { failedRetry } from './records/failed-retry'
import { queueFileIo } from './records/queue-file-io'
import { apiNotify } from './reports/api-notify'
import { errorReport } from './reports/error-report'
import { pageNotices } from './reports/page-notices'
import { afterStop } from './stop/after-stop'
import { taskAdmission } from './task-admission'
import { taskEnd } from './task-end'
import { taskExecute } from './task-execute'

/** The methods of the print queue handler, one group a concern. A new group needs its line here. */
export const groups = [
  apiNotify,
  pageNotices,
  archiveStats,
  errorReport,
  missingFiles,
  failedRetry,
  fileProcess,
  printSubmit,
  jobTracking,
  htmlToPdf,
  ...gateGroups,
  queueFileIo,
  queueLifecycle,
  printerLoop,
  queueQuery,
  queueEdit,
  manualRetry,
  taskExecute,
  taskAdmission,
  printPreparation,
  oneByOnePrinting,
  mergedPrinting,
  taskEnd,
  afterStop,
] as const

export type HandlerMethods = MethodsOf<typeof groups>
