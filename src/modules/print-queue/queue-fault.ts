import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'

/** For a fault that costs the operation at hand, not the printing. */
export const logQueueFault = (complaint: string, error: unknown): void =>
  logError(LOG_ACTIONS.QUEUE_IO_ERROR, `[AutoPrintQueueHandlerV2] ${complaint}`, error)

/** This program's own code has stumbled: three odd orders must not let a healthy printer rest. */
export const isScriptError = (fault: unknown): boolean =>
  [TypeError, RangeError, ReferenceError, SyntaxError].some((type) => fault instanceof type)
