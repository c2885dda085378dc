import { MOST_PAGES } from '../../../shared/pdf-composer/page-range'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logWarn } from '../../base/log-helpers'
import { askPdfWorker } from '../../pdf-worker/second-try'
import { WindowsCommonUtils } from '../../windows-common-utils'
import type { PrintRun } from '../print-run'
import type { PrintSubmitResult } from '../types'
import { isImage } from './merge-obstacle'
import { newTemporaryPdf } from './temporary-pdf'

/**
 * For a PDF that goes to the viewer as it came. The viewer is stricter than the PDF worker: what it refuses it
 * prints once the worker has written it anew. Another refusal speaks against the printer, whose driver may refuse
 * everything.
 */
export async function submitAsItCame(
  run: PrintRun,
  file: string,
  submit: (file: string) => Promise<PrintSubmitResult>,
): Promise<PrintSubmitResult> {
  const result = await submit(file)
  if (result.success || result.end !== 'unopened') return result
  if (await isAtFault(run.printerName)) return { ...result, end: 'refused' }
  const written = !isImage(file) && (await writeAnew(run, file))
  return written ? submit(written) : result
}

export async function isAtFault(printerName: string) {
  const verdict = await WindowsCommonUtils.checkPrinterErrors(printerName, { fresh: true })
  return verdict.hasError
}

/** Undefined when the worker cannot do that. */
async function writeAnew(run: PrintRun, file: string): Promise<string | undefined> {
  const text = `[AutoPrintQueueHandlerV2] 任务 ${run.task.id} 的文件无法打开，重写后再提交:`
  logWarn(LOG_ACTIONS.TASK_EXEC_WARN, text, file)
  const output = newTemporaryPdf('processed-pdfs', 'processed', run.task.order_id)
  run.temporaryFiles.push(output)
  try {
    await askPdfWorker((host) => host.processPdf(file, output, `1-${MOST_PAGES}`, '0', '', 1))
    return output
  } catch (error) {
    logWarn(LOG_ACTIONS.TASK_EXEC_WARN, '[AutoPrintQueueHandlerV2] 重写PDF失败:', error)
    return undefined
  }
}
