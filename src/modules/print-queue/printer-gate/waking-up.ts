import { delay, within } from '../../../shared/time-limit'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { mayAddress } from '../../windows-common-utils/distant-names'

/** What is over within five seconds needs nobody, and Windows may hear of that a little later. */
const LASTING_MS = 6000
/** One that has been away for longer does not wake up. */
const LONGEST_WAKING_MS = 12_000
/** A PC that is off keeps Windows busy for longer. */
const LOOK_LIMIT_MS = 2000

/**
 * Many printers only wake up as an order comes, and what they have refused comes back by itself. Gives whether a watched
 * one is well by the time that somebody would have to go there.
 */
export async function hasWokenUp(handler: Handler, printerName: string): Promise<boolean> {
  const watch = handler._abnormalMonitor?.monitors.get(printerName)
  if (!watch) return true
  const age = Date.now() - watch.startTime
  if (age > LONGEST_WAKING_MS) return false
  // The PC's clock may be set.
  if (age >= 0 && age < LASTING_MS) await delay(LASTING_MS - age)
  // It may have failed anew, and nobody was called for that.
  if (!watch.active) return hasWokenUp(handler, printerName)
  const isWell = await within(
    LOOK_LIMIT_MS,
    lookAnew(printerName).catch(() => false),
    false,
  )
  // Its orders need not wait for the next round.
  if (isWell) handler._kickAbnormalMonitor(printerName)
  return isWell
}

/** What is kept of earlier answers tells of the time before. */
async function lookAnew(printerName: string) {
  if (!(await mayAddress(printerName))) return false
  const { _networkProbeCache, _printerPnPCache, _printerStatusFastCache } = WindowsCommonUtils
  for (const kept of [_networkProbeCache, _printerPnPCache, _printerStatusFastCache]) kept.clear()
  const verdict = await WindowsCommonUtils.checkPrinterErrors(printerName, { fresh: true })
  return verdict.success && !verdict.hasError
}
