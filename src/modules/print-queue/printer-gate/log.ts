import { isRecent } from '../../../shared/recent'
import { getLocalLogger, LOG_ACTIONS } from '../../base/local-logger'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { GateDecision } from '../types'

type Fields = Record<string, unknown>

export type DecisionSource =
  | 'circuit_breaker'
  | 'cache_pass'
  | 'cache_block'
  | 'monitor_shortcut'
  /** a probe of its own, or one that another caller had begun */
  | 'uncached'
  | 'joined_probe'

/** A reading of the gate, its warm-up or its monitor. */
export function noteProbe(level: 'info' | 'warn' | 'error', fields: Fields): void {
  getLocalLogger()[level](LOG_ACTIONS.GATE_PROBE, fields)
}

/** What the operation log keeps of the gate. */
export const gateLog = {
  _logGateDecision(
    printerName: string,
    decision: GateDecision | null | undefined,
    source: DecisionSource,
    extra: Fields = {},
  ): void {
    getLocalLogger().warn(LOG_ACTIONS.GATE_DECISION, {
      printer: printerName,
      pass: decision?.pass ?? false,
      status: decision?.status ?? 'none',
      reason: (decision?.errorMsg ?? '').slice(0, 120),
      source,
      ...extra,
    })
  },

  /** True at most once a key and interval. */
  _throttleGateLog(this: Handler, key: string, interval: number): boolean {
    if (isRecent(this._gateLogThrottleAt.get(key) ?? 0, interval)) return false
    this._gateLogThrottleAt.set(key, Date.now())
    return true
  },
}
