/*
 * Decides whether a print job may go out and can give the answer as one plain state. The watch
 * helper's verdict comes first, and Windows is queried only where it gives none. A check that
 * throws lets the job pass as undecided.
 */
import { checkByQueries } from './legacy-check'
import type { PrePrintVerdict, PrinterState } from './types'
import { undecided } from './verdicts'
import { checkPrinterErrorsViaWatch } from './watch-check'

/** May a job go out now? `fresh` asks the watch helper anew instead of trusting its last word. */
export async function checkPrinterErrors(
  printerName: string,
  options?: { fresh?: boolean },
): Promise<PrePrintVerdict> {
  try {
    const verdict = await checkPrinterErrorsViaWatch(printerName, options)
    // The await keeps a failing query inside the try. Returned as a bare promise, its rejection
    // would get past the catch.
    return verdict ?? (await checkByQueries(printerName))
  } catch (error) {
    console.warn('[WindowsCommonUtils] the check of a printer failed', error)
    return undecided('检查打印机状态时系统出错，不影响打印，将继续尝试')
  }
}

const STATES = {
  not_connected: 'not_connected',
  hardware_error: 'error',
  offline: 'offline',
} as const

/** The check's verdict as one plain state. */
export async function probePrinterState(printerName: string): Promise<PrinterState> {
  const verdict = await checkPrinterErrors(printerName)
  const { success, errorType, errorMessage, details = {} } = verdict
  // Has to come before the test of hasError: an undecided verdict has no error either and would
  // otherwise be told as "normal".
  if (!success) {
    return {
      state: 'unknown',
      message: errorMessage ?? '无法查询打印机状态',
      source: 'query_failed',
      canContinue: true,
      details: { errorType: 'query_failed' },
    }
  }
  if (!verdict.hasError) {
    return { state: 'normal', message: '', source: 'spooler', canContinue: true, details }
  }
  return {
    state: STATES[errorType ?? 'offline'],
    message: errorMessage ?? '',
    source: errorType === 'not_connected' ? 'pnp' : 'spooler',
    canContinue: false,
    details,
  }
}
