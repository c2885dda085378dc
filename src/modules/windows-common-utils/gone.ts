import { isListed } from './listed-printers'
import { isSpoolerStopped } from './spooler-service'

/** For certain: there is no such printer, or Windows prints nothing at all. */
export const isGone = async (printerName: string): Promise<boolean> =>
  (await isListed(printerName)) === false || (await isSpoolerStopped())
