import { notBuilt } from '../../shared/not-built'
import type { CloudId } from '../../shared/records/cloud'
import type { PrinterOfflineState } from '../../shared/records/queue-replies'
import type { PrinterHealthChecker } from '.'

/** Which printers of the store are unavailable; kept in a file, shown by the page. */
export const offlineState = {
  isPrinterOffline(this: PrinterHealthChecker, ...args: [printerId: CloudId]): boolean {
    return notBuilt('isPrinterOffline', args)
  },
  getAllOfflineState(this: PrinterHealthChecker): Record<string, PrinterOfflineState> {
    return notBuilt('getAllOfflineState')
  },
  onTerminalReconnect(this: PrinterHealthChecker): void {
    notBuilt('onTerminalReconnect')
  },
}
