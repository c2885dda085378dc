import { notBuilt } from '../../shared/not-built'
import type { PrinterHealthChecker } from '.'
import type { PrinterHealthReport, StorePrinter } from './types'

/** Tells the cloud, over the order link when it is open, else over HTTP. */
export const report = {
  _reportToBackend(this: PrinterHealthChecker, ...args: [report: PrinterHealthReport]): void {
    notBuilt('_reportToBackend', args)
  },
  _reportAllDbPrintersOffline(
    this: PrinterHealthChecker,
    ...args: [printers: StorePrinter[]]
  ): Promise<void> {
    return notBuilt('_reportAllDbPrintersOffline', args)
  },
}
