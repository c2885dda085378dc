import { notBuilt } from '../../shared/not-built'
import type { PrinterHealthChecker } from '.'

/** The round through the store's printers, every quarter of an hour. */
export const patrol = {
  start(this: PrinterHealthChecker): Promise<void> {
    return notBuilt('start')
  },
  stop(this: PrinterHealthChecker): void {
    notBuilt('stop')
  },
}
