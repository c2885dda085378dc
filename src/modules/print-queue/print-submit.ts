import { notBuilt } from '../../shared/not-built'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type {
  ColorMode,
  DuplexMode,
  JobConfirmResult,
  JobEnterResult,
  JobSnapshot,
  PrintSubmitResult,
} from './types'

/** Hands a document to its printer and follows the job through the spooler. No operation fails. */
export const printSubmit = {
  /** One copy, monochrome, one-sided, the printer's own paper without more said. */
  _submitPrintJob(
    this: Handler,
    ...args: [
      filePath: string,
      printerName: string,
      copies?: number,
      colorMode?: ColorMode,
      duplexMode?: DuplexMode,
      paperSize?: string | null,
    ]
  ): Promise<PrintSubmitResult> {
    return notBuilt('_submitPrintJob', args)
  },
  _captureJobIdsNative(this: Handler, ...args: [printerName: string]): JobSnapshot {
    return notBuilt('_captureJobIdsNative', args)
  },
  _waitPrintJobEnterQueue(
    this: Handler,
    ...args: [printerName: string, before: JobSnapshot, limitMs?: number]
  ): Promise<JobEnterResult> {
    return notBuilt('_waitPrintJobEnterQueue', args)
  },
  _confirmPrintJobAfterSubmit(
    this: Handler,
    ...args: [printerName: string, before: JobSnapshot, copies?: number]
  ): Promise<JobConfirmResult> {
    return notBuilt('_confirmPrintJobAfterSubmit', args)
  },
  /** The job is known to have failed; every other doubt counts as printed. */
  _isConfirmedJobFailure(this: Handler, ...args: [result?: JobConfirmResult | null]): boolean {
    return notBuilt('_isConfirmedJobFailure', args)
  },
}
