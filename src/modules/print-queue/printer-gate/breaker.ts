import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { CanSendResult } from '../types'
import type { PrinterHealth } from './circuit-breaker'

/** The handler's doors to its circuit breaker. */
export const printerBreaker = {
  /** Nobody calls it yet. */
  _getPrinterHealth(this: Handler, printerName: string): PrinterHealth {
    return this._breaker.getHealth(printerName)
  },
  _isBreakerBlocking(this: Handler, printerName: string): { remaining_sec: number } | null {
    return this._breaker.isBlocking(printerName)
  },
  /** Hands out the trial of a half-open breaker: only a loop that is about to send may ask. */
  _canSendToPrinter(this: Handler, printerName: string): CanSendResult {
    return this._breaker.canSend(printerName)
  },
  _recordPrintSuccess(this: Handler, printerName: string): void {
    this._breaker.recordSuccess(printerName)
  },
  _recordPrintFailure(this: Handler, printerName: string, errorType = 'unknown'): void {
    this._breaker.recordFailure(printerName, errorType)
  },

  /** Runs until the handler quits, also while the queue is paused. */
  _startHealthCheckTimer(this: Handler): void {
    clearInterval(this.healthCheckTimer)
    const check = () => this._checkPrinterHealthStatus()
    this.healthCheckTimer = setInterval(check, this.circuitBreakerConfig.healthCheckInterval)
    this.healthCheckTimer.unref()
  },
  _checkPrinterHealthStatus(this: Handler): void {
    this._breaker.recoverExpired()
  },
}
