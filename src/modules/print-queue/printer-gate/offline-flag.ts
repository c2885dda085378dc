import { printerWatch } from '../../../main/printer-watch'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { mayAddress } from '../../windows-common-utils/distant-names'
import { isNotFound } from '../../windows-common-utils/fast-status'
import type { PrinterStatusQuery } from '../../windows-common-utils/types'

/** One look at a printer's offline flag. */
export type OfflineFlagSample =
  | { success: true; data: { WorkOffline?: string | boolean | null }; via?: 'watch_pool' }
  | { success: false; error: string }

/** The source in force is the watch helper. Asked anew at each use, since it can change at any time. */
export function isWatchSourceActive(): boolean {
  try {
    return printerWatch.isWatchSourceEnabled()
  } catch {
    return false
  }
}

/** Windows gives the flag as a truth value or as text, depending on the way of asking. */
export const saysOffline = ({ WorkOffline }: { WorkOffline?: unknown }) =>
  WorkOffline === true || WorkOffline === 'True' || WorkOffline === 'true'

/**
 * Asks the source that the gate's own probe asks, and only that one: the two judge by different standards.
 * Never fails.
 */
export async function probeOfflineFlagAdaptive(printerName: string): Promise<OfflineFlagSample> {
  if (!(await mayAddress(printerName))) return { success: false, error: 'not_installed' }
  return isWatchSourceActive() ? readPool(printerName) : askWindows(printerName)
}

async function readPool(printerName: string): Promise<OfflineFlagSample> {
  if (printerWatch.degraded) {
    printerWatch.recordFallback(printerName, 'degraded')
    return { success: false, error: 'watch_degraded' }
  }
  const reading = await printerWatch.getFreshPrinterState(printerName)
  if (reading && !reading.stale && reading.state !== 'unknown') {
    const data = { WorkOffline: reading.state !== 'normal' }
    return { success: true, data, via: 'watch_pool' }
  }
  const known = reading?.state === 'unknown' ? 'unknown' : 'stale'
  printerWatch.recordFallback(printerName, reading ? known : 'no_pool')
  return { success: false, error: 'watch_pool_unavailable' }
}

/** A PC whose script host is switched off still answers through PowerShell. */
async function askWindows(printerName: string): Promise<PrinterStatusQuery> {
  const fast = await WindowsCommonUtils.getPrinterStatusFastUncached(printerName)
  if (fast.success || isNotFound(fast)) return fast
  const slow = await WindowsCommonUtils.getCimPrinterStatusInternal(printerName)
  return slow.success ? slow : fast
}
