import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { printerOf } from '../queue-ops'
import { probeOnce } from './decision'

const FIRST_PAUSE_MS = 2000
const LONGEST_PAUSE_MS = 60_000

/**
 * Tasks were archived of which their printer has got nothing. The end of the watch over it brings them back;
 * when the printer has recovered before there was a record, nobody else would.
 */
export function catchUpWithRecovery(handler: Handler, printerName: string) {
  if (handler._isAbnormalMonitorActive(printerName)) return
  handler._reviveFailedTasksForPrinter(printerName).catch(() => {})
}

/**
 * Orders wait in the records for printers that nobody watches: the watch has ended in vain, or with the last run
 * of the program, or never began since the printer only looked odd. It may be well after lunch, when no new order
 * comes to find that out. The first looks come soon: who has started the PC again stands beside the printer.
 */
export function lookOutForRecoveries(handler: Handler, pause = FIRST_PAUSE_MS) {
  const look = async () => {
    if (handler.hasEnded) return
    await lookAtPrinters(handler, pause * 2 < LONGEST_PAUSE_MS).catch(() => {})
    if (handler._lookOut !== timer) return
    lookOutForRecoveries(handler, Math.min(pause * 2, LONGEST_PAUSE_MS))
  }
  const timer = setTimeout(look, pause).unref()
  clearTimeout(handler._lookOut)
  handler._lookOut = timer
}

async function lookAtPrinters(handler: Handler, isSoon: boolean) {
  const printers = new Set(handler._findRevivable().map(printerOf))
  // The cloud knows that these orders have failed. While the PC was off it may have cancelled them, or had them
  // printed elsewhere: that goes first, but for a server that never answers.
  if (isSoon && printers.size && handler.wsClient?.offlineMessages.isAnswered === false) return
  const look = async (printerName: string) => {
    if (handler._isAbnormalMonitorActive(printerName)) return
    // The gate has a faulty one watched, since the paper may come a little later.
    const found = isSoon
      ? await handler._resolvePrinterHealthGate(printerName, '恢复检查')
      : await probeOnce(handler, printerName, '恢复检查')
    if (found.pass) catchUpWithRecovery(handler, printerName)
  }
  await Promise.allSettled([...printers].map(look))
}
