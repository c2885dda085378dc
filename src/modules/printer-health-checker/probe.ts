import { notBuilt } from '../../shared/not-built'
import type { PrinterHealthChecker } from '.'
import type { GateProbeConfig, ProbeResult } from './types'

/** Finds out what state a printer is in. */
export const probe = {
  detectWindowsPrinterStatus(
    this: PrinterHealthChecker,
    ...args: [printerName: string]
  ): Promise<ProbeResult> {
    return notBuilt('detectWindowsPrinterStatus', args)
  },
  /** The patrol's own entry: its samples never mix with those of the gate. */
  _detectPrinterStatus(
    this: PrinterHealthChecker,
    ...args: [systemName: string, printer?: unknown]
  ): Promise<ProbeResult> {
    return notBuilt('_detectPrinterStatus', args)
  },
  getGateProbeConfig(this: PrinterHealthChecker): GateProbeConfig {
    return notBuilt('getGateProbeConfig')
  },
  /** The answer for one printer; without a name that of the last one probed. */
  isLastProbeNetwork(this: PrinterHealthChecker, ...args: [printerName?: string]): boolean {
    return notBuilt('isLastProbeNetwork', args)
  },
  /** A share's name without its computer. */
  _stripUncHost(this: PrinterHealthChecker, ...args: [name: string]): string {
    return notBuilt('_stripUncHost', args)
  },
}
