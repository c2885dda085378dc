import type { MethodsOf } from '../../shared/attach-methods'
import { afterStop } from './after-stop'
import { apiNotify } from './api-notify'
import { archiveStats } from './archive-stats'
import { errorReport } from './error-report'
import { failedRetry } from './failed-retry'
import { fileProcess } from './file-process'
import { htmlToPdf } from './html-to-pdf'
import { jobTracking } from './job-tracking'
import { manualRetry } from './manual-retry'
import { mergedPrinting } from './merged-printing'
import { missingFiles } from './missing-files'
import { oneByOnePrinting } from './one-by-one-printing'
import { pageNotices } from './page-notices'
import { printPreparation } from './print-preparation'
import { printSubmit } from './print-submit'
import { gateGroups } from './printer-gate'
import { printerLoop } from './printer-loop'
import { queueEdit } from './queue-edit'
import { queueFileIo } from './queue-file-io'
import { queueLifecycle } from './queue-lifecycle'
import { queueQuery } from './queue-query'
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
