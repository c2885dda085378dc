import { isRecent } from '../../../shared/recent'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { GateDecision } from '../types'
import { isWatchSourceActive } from './offline-flag'

/** Faults of the printer itself. Other refusals only say that nobody could tell. */
const FAULTS: ReadonlySet<string> = new Set(['offline', 'error', 'not_connected'])

/**
 * A decision that is young enough to stand. The watch helper answers without a process, and its pool
 * changes with the printer: there an old decision would only hide the new state.
 */
export function recallDecision(handler: Handler, printerName: string, skipPassCache: boolean) {
  if (isWatchSourceActive()) return null
  const pass = handler._printerCheckCache.get(`health_${printerName}`)
  if (!skipPassCache && pass && isRecent(pass.timestamp, handler.GATE_PASS_CACHE_MS)) {
    return { source: 'cache_pass', ...pass, result: pass.result as GateDecision } as const
  }
  const block = handler._gateBlockCache.get(printerName)
  if (!block || !isRecent(block.timestamp, handler.GATE_BLOCK_CACHE_MS)) return null
  return { source: 'cache_block', ...block } as const
}

/** What follows from a probe: the next orders learn of it, and a faulty printer is watched. */
export function rememberDecision(
  handler: Handler,
  printerName: string,
  result: GateDecision,
  since: number,
) {
  const isFault = FAULTS.has(result.status)
  const entry = { result, timestamp: Date.now() }
  if (!isWatchSourceActive()) {
    if (result.pass) handler._printerCheckCache.set(`health_${printerName}`, entry)
    if (isFault) {
      handler._printerCheckCache.delete(`health_${printerName}`)
      handler._gateBlockCache.set(printerName, entry)
    }
  }
  if (result.pass) handler._gateBlockCache.delete(printerName)
  if (isFault) watchOver(handler, printerName, result.errorMsg, since)
}

/**
 * A job, or the last look before one, has found out what the gate does not know yet: its pass is out of date,
 * and somebody has to see when the printer is well again.
 */
export function noteFault(handler: Handler, printerName: string, cause?: string) {
  handler._printerCheckCache.delete(`health_${printerName}`)
  watchOver(handler, printerName, cause)
}

/** The orders that come meanwhile are told the cause. */
function watchOver(handler: Handler, printerName: string, cause?: string, since?: number) {
  handler._startAbnormalPrinterMonitor(printerName, since)
  if (cause) handler._abnormalMonitor?.noteCause(printerName, cause)
}
