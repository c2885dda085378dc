import { delay } from '../../shared/time-limit'
import { caches } from './caches'
import { getCimPrinterStatus, getCimPrinterStatusInternal } from './cim-status'
import { executeCmd, executePowerShell } from './command-runners'
import { getPrinterStatusFast, getPrinterStatusFastUncached } from './fast-status'
import { _testTcpPort, testNetworkConnection } from './network'
import { _getPnPPresentNamesFast, getPrinterPnPStatus } from './pnp-presence'
import { checkPrinterErrors, probePrinterState } from './pre-print-check'
import { cancelPrintJob, getPrintJobs, parsePrintJobsText } from './print-jobs'
import { checkSpoolerService, clearSpoolDirectory, restartSpoolerService } from './spooler-service'

export { runScript, type ScriptRun } from './script-host'
export { getWindowsVersion } from './windows-version'

/** The one way to ask Windows about printers, their jobs and the print system. No operation ever fails. */
export const WindowsCommonUtils = {
  ...caches,
  executePowerShell,
  executeCmd,
  delay,
  checkSpoolerService,
  restartSpoolerService,
  clearSpoolDirectory,
  getPrintJobs,
  parsePrintJobsText,
  cancelPrintJob,
  testNetworkConnection,
  _testTcpPort,
  getPrinterStatusFast,
  getPrinterStatusFastUncached,
  getCimPrinterStatus,
  getCimPrinterStatusInternal,
  getPrinterPnPStatus,
  _getPnPPresentNamesFast,
  checkPrinterErrors,
  probePrinterState,
}
