import { notBuilt } from '../../shared/not-built'
import type {
  CommandOptions,
  CommandResult,
  PnpStatus,
  PrePrintVerdict,
  PrinterStatusQuery,
  PrintJobList,
  TcpProbeResult,
} from './types'

/** The one way to ask Windows about printers, their jobs and the print system. No operation ever fails. */
export const WindowsCommonUtils = {
  executePowerShell(...args: [command: string, options?: CommandOptions]): Promise<CommandResult> {
    return notBuilt('executePowerShell', args)
  },
  executeCmd(...args: [command: string, options?: CommandOptions]): Promise<CommandResult> {
    return notBuilt('executeCmd', args)
  },
  getPrintJobs(...args: [printerName: string]): Promise<PrintJobList> {
    return notBuilt('getPrintJobs', args)
  },
  cancelPrintJob(...args: [printerName: string, jobId: number | string]): Promise<CommandResult> {
    return notBuilt('cancelPrintJob', args)
  },
  testNetworkConnection(
    ...args: [host: string, port: number, timeout?: number]
  ): Promise<TcpProbeResult> {
    return notBuilt('testNetworkConnection', args)
  },
  getPrinterStatusFast(...args: [printerName: string]): Promise<PrinterStatusQuery> {
    return notBuilt('getPrinterStatusFast', args)
  },
  getPrinterStatusFastUncached(...args: [printerName: string]): Promise<PrinterStatusQuery> {
    return notBuilt('getPrinterStatusFastUncached', args)
  },
  getCimPrinterStatus(...args: [printerName: string]): Promise<PrinterStatusQuery> {
    return notBuilt('getCimPrinterStatus', args)
  },
  getCimPrinterStatusInternal(...args: [printerName: string]): Promise<PrinterStatusQuery> {
    return notBuilt('getCimPrinterStatusInternal', args)
  },
  getPrinterPnPStatus(...args: [printerName: string]): Promise<PnpStatus> {
    return notBuilt('getPrinterPnPStatus', args)
  },
  /** `fresh` asks the watch helper anew instead of trusting its last word. */
  checkPrinterErrors(
    ...args: [printerName: string, options?: { fresh?: boolean }]
  ): Promise<PrePrintVerdict> {
    return notBuilt('checkPrinterErrors', args)
  },
}
