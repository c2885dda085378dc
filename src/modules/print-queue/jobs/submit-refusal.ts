import { getLocalLogger, LOG_ACTIONS } from '../../base/local-logger'
import { logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { noteFault } from '../printer-gate/memory'
import type { PrintSubmitResult } from '../types'

export type SubmitFailure = Extract<PrintSubmitResult, { success: false }>

/** Why a printer may get no document now; undefined when it may. */
export const findRefusal = async (handler: Handler, printerName: string) =>
  (await askGate(handler, printerName)) ?? (await askPrinter(handler, printerName))

async function askGate(handler: Handler, printerName: string): Promise<SubmitFailure | undefined> {
  const { canContinue, status, error = '' } = await handler._printerGateCheck(printerName)
  if (canContinue) return undefined
  const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"未通过提交前检查:`
  logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, text, error)
  // A long queue gets shorter by itself.
  const end = status === 'queue_busy' ? 'postponed' : 'untouched'
  return { success: false, error, isPrinterError: end === 'untouched', end }
}

const BLOCKS = {
  not_connected: { errorType: 'not_connected_presubmit', label: '未连接' },
  offline: { errorType: 'offline_presubmit', label: '脱机' },
  hardware_error: { errorType: 'hardware_presubmit', label: '硬件异常' },
} as const

/** The gate's answer can be two minutes old. A look that sees nothing refuses nothing. */
async function askPrinter(
  handler: Handler,
  printerName: string,
): Promise<SubmitFailure | undefined> {
  const verdict = await WindowsCommonUtils.checkPrinterErrors(printerName, { fresh: true })
  if (!verdict.success || !verdict.hasError || verdict.canContinue) return undefined
  const type = verdict.errorType ?? 'hardware_error'
  const { errorType, label } = BLOCKS[type]
  const message = verdict.errorMessage ?? ''
  const text = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"提交前拦截(${label}):`
  logWarn(LOG_ACTIONS.PRINT_SUBMIT_WARN, text, type, message)
  getLocalLogger().warn(LOG_ACTIONS.GATE_PROBE, {
    scene: 'presubmit_block',
    block_type: errorType,
    printer: printerName,
    reason: message.slice(0, 120),
  })
  noteFault(handler, printerName, message)
  const error = handler._formatErrorMessage(printerName, message)
  return { success: false, error, isPrinterError: false, end: 'untouched', errorType }
}
