import { notBuilt } from '../../shared/not-built'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import type { QueueData } from '../../shared/records/queue-data'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { CanSendResult, GateCheckResult, GateDecision, TaskExecutionResult } from './types'

/** Decides whether a printer may get a job, and deals with one that may not. */
export const printerGate = {
  /** Never fails: a probe that breaks is a decision, too. */
  _resolvePrinterHealthGate(
    this: Handler,
    ...args: [printerName: string, caller?: string, options?: { skipPassCache?: boolean }]
  ): Promise<GateDecision> {
    return notBuilt('_resolvePrinterHealthGate', args)
  },
  _printerGateCheck(this: Handler, ...args: [printerName: string]): Promise<GateCheckResult> {
    return notBuilt('_printerGateCheck', args)
  },
  /** Has a printer looked at while the files of its order still download. */
  warmUpPrinterGate(this: Handler, ...args: [printerName: string]): Promise<void> {
    return notBuilt('warmUpPrinterGate', args)
  },
  /** "【alias-name】：reason" */
  _formatErrorMessage(
    this: Handler,
    ...args: [printerName: string, reason?: string | null, alias?: string | null]
  ): string {
    return notBuilt('_formatErrorMessage', args)
  },
  /** A program of this PC could not be started: that says nothing about the printer. */
  _isProbeInfraError(this: Handler, ...args: [error: unknown]): boolean {
    return notBuilt('_isProbeInfraError', args)
  },

  /** Fails and archives the task and, on a confirmed fault, the printer's other waiting ones. */
  _abortTaskForPrinterError(
    this: Handler,
    ...args: [
      taskIndex: number,
      task: PrintTask,
      queueData: QueueData,
      printerName: string,
      pendingItems: OrderItem[],
      reason: string,
      status?: string,
    ]
  ): Promise<TaskExecutionResult> {
    return notBuilt('_abortTaskForPrinterError', args)
  },
  /** Not awaited by anybody; at most once a printer and type in five minutes. */
  _triggerPrinterAlert(this: Handler, ...args: [printerName: string, errorType?: string]): void {
    notBuilt('_triggerPrinterAlert', args)
  },
  _notifyPrinterStatusChange(
    this: Handler,
    ...args: [printerName: string, status: string, message: string]
  ): void {
    notBuilt('_notifyPrinterStatusChange', args)
  },

  /** Hands out the trial of a half-open breaker: only a loop that is about to send may ask. */
  _canSendToPrinter(this: Handler, ...args: [printerName: string]): CanSendResult {
    return notBuilt('_canSendToPrinter', args)
  },
  _recordPrintSuccess(this: Handler, ...args: [printerName: string]): void {
    notBuilt('_recordPrintSuccess', args)
  },
  _recordPrintFailure(this: Handler, ...args: [printerName: string, errorType?: string]): void {
    notBuilt('_recordPrintFailure', args)
  },
  _startHealthCheckTimer(this: Handler): void {
    notBuilt('_startHealthCheckTimer')
  },

  _startAbnormalPrinterMonitor(this: Handler, ...args: [printerName: string]): void {
    notBuilt('_startAbnormalPrinterMonitor', args)
  },
  _isAbnormalMonitorActive(this: Handler, ...args: [printerName: string]): boolean {
    return notBuilt('_isAbnormalMonitorActive', args)
  },
  _kickAbnormalMonitor(this: Handler, ...args: [printerName: string]): void {
    notBuilt('_kickAbnormalMonitor', args)
  },
}
