import type { PnpStatus, PrePrintVerdict } from '../../windows-common-utils/types'
import { NOT_CONNECTED } from '../../windows-common-utils/verdicts'

export interface VetoProbes {
  getPrinterPnPStatus?(printerName: string): Promise<PnpStatus>
  checkPrinterErrors?(printerName: string): Promise<PrePrintVerdict>
}

/**
 * What speaks against a recovery that the offline flag suggests. The flag of a removed device is false for
 * good, that of a jammed or empty printer always was, and so is that of a network printer which is off while
 * Windows calls it ready. A question that fails is no veto.
 */
export async function findVeto(probes: VetoProbes, printerName: string) {
  const device = await probes.getPrinterPnPStatus?.(printerName)
  if (device?.success && device.matched && device.isPhantom) {
    const fields = { pnp_status: device.status, pnp_problem: device.problem }
    return { scene: 'monitor_restore_vetoed_by_pnp', fields, cause: NOT_CONNECTED }
  }
  const verdict = await probes.checkPrinterErrors?.(printerName)
  if (!verdict?.hasError) return null
  const fields = { error_type: verdict.errorType, error_message: verdict.errorMessage }
  const cause = verdict.errorMessage ?? undefined
  return { scene: 'monitor_restore_vetoed_by_check', fields, cause }
}
