import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { probeOnce } from './decision'

const LOOK_INTERVAL_MS = 60_000

/**
 * Tasks were archived of which their printer has got nothing. The end of the watch over it brings them back;
 * when the printer has recovered before there was a record, nobody else would.
 */
export function catchUpWithRecovery(handler: Handler, printerName: string) {
  if (handler._isAbnormalMonitorActive(printerName)) return
  handler._reviveFailedTasksForPrinter(printerName).catch(() => {})
}

/**
 * Orders of a printer wait in the records, and nobody watches it: the watch has ended in vain, or never began
 * since the printer only looked odd. It may be well after lunch, when no new order comes to find that out.
 */
export function lookOutForRecovery(handler: Handler, printerName: string) {
  const { _missedPrinters: missed } = handler
  if (missed.has(printerName)) return
  missed.add(printerName)
  const look = async () => {
    missed.delete(printerName)
    const isWatched = handler._isAbnormalMonitorActive(printerName)
    if (handler.hasEnded || isWatched || !handler._findRevivable(printerName).length) return
    const found = await probeOnce(handler, printerName, '恢复检查').catch(() => undefined)
    if (found?.pass) catchUpWithRecovery(handler, printerName)
    else lookOutForRecovery(handler, printerName)
  }
  setTimeout(look, LOOK_INTERVAL_MS).unref()
}
