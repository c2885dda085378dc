import { withoutPc } from '../../shared/printer-host'
import { printerKey } from '../windows-common-utils/caches'
import type { PrinterHealthChecker } from '.'
import type { GateProbeConfig, ProbeResult } from './types'

/** Finds out what state a printer is in. */
export const probe = {
  detectWindowsPrinterStatus(
    this: PrinterHealthChecker,
    printerName: string,
  ): Promise<ProbeResult> {
    return this._detectWindowsPrinterStatus(printerName, this._statusConfirmCache)
  },

  /** The patrol's own entry: its samples never mix with those of the gate. */
  _detectPrinterStatus(
    this: PrinterHealthChecker,
    systemName: string,
    _printer?: unknown,
  ): Promise<ProbeResult> {
    return this._detectWindowsPrinterStatus(systemName, this._patrolConfirmCache)
  },

  getGateProbeConfig(this: PrinterHealthChecker): GateProbeConfig {
    return {
      stateConfirmMinSamples: this.STATE_CONFIRM_MIN_SAMPLES,
      stateConfirmProbeDelayMs: this.STATE_CONFIRM_PROBE_DELAY_MS,
      offlineRetryCount: this.OFFLINE_RETRY_COUNT,
      offlineRetryDelayMs: this.OFFLINE_RETRY_DELAY_MS,
    }
  },

  /** A share's name without its computer. */
  _stripUncHost(this: PrinterHealthChecker, name: string): string {
    return withoutPc(name).replace(/\\+$/, '').trim()
  },

  /** The answer for one printer; without a name that of the last one probed. */
  isLastProbeNetwork(this: PrinterHealthChecker, printerName?: string): boolean {
    if (printerName === undefined) return this._lastProbeIsNetwork ?? false
    return this._networkPrinters.has(printerKey(printerName))
  },
}
