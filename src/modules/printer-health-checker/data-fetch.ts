import { notBuilt } from '../../shared/not-built'
import type { PrinterHealthChecker } from '.'
import type { BoundTerminal, StorePrinter, SystemPrinter } from './types'

/** Where the patrol learns which printers there should be and which there are. */
export const dataFetch = {
  _fetchTerminalInfo(this: PrinterHealthChecker): Promise<BoundTerminal | null> {
    return notBuilt('_fetchTerminalInfo')
  },
  _fetchDbPrinters(this: PrinterHealthChecker): Promise<StorePrinter[]> {
    return notBuilt('_fetchDbPrinters')
  },
  _getSystemPrintersViaHost(this: PrinterHealthChecker): Promise<SystemPrinter[]> {
    return notBuilt('_getSystemPrintersViaHost')
  },
}
