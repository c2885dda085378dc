import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'

/**
 * Tasks were archived of which their printer has got nothing. The end of the watch over it brings them back;
 * when the printer has recovered before there was a record, nobody else would.
 */
export function catchUpWithRecovery(handler: Handler, printerName: string) {
  if (handler._isAbnormalMonitorActive(printerName)) return
  handler._reviveFailedTasksForPrinter(printerName).catch(() => {})
}
