import { isRecent } from '../../../shared/recent'
import type { CanSendResult } from '../types'
import { bt } from './breaker-texts'

/** Times in milliseconds. */
export interface CircuitBreakerConfig {
  /** failures in a row that open the breaker */
  consecutiveFailThreshold: number
  circuitOpenDuration: number
  /** trials of a half-open breaker, until `halfOpenRetryWindow` has passed since the last one */
  halfOpenMaxAttempts: number
  halfOpenRetryWindow: number
  /** successes that close a half-open breaker */
  successThreshold: number
  /** how often the owner calls `recoverExpired` */
  healthCheckInterval: number
}

/** One printer's breaker. Neither open nor half-open: closed. */
export interface PrinterHealth {
  consecutiveFails: number
  isCircuitOpen: boolean
  isHalfOpen: boolean
  circuitOpenTime: number | null
  halfOpenAttempts: number
  lastHalfOpenAttemptTime: number | null
  successStreak: number
}

export type BreakerStatus = 'half_open' | 'recovered' | 'circuit_open'
type StatusListener = (printerName: string, status: BreakerStatus, message: string) => void

/**
 * Keeps a printer that fails again and again from eating more orders: it gets none for a minute, then one
 * at a time until two have come out.
 */
export class CircuitBreaker {
  readonly healthTracker = new Map<string, PrinterHealth>()
  private readonly tell: StatusListener

  constructor(
    private readonly config: CircuitBreakerConfig,
    onStatusChange?: StatusListener | null,
  ) {
    this.tell = onStatusChange ?? (() => {})
  }

  getHealth(printerName: string): PrinterHealth {
    let health = this.healthTracker.get(printerName)
    if (!health) {
      health = {
        consecutiveFails: 0,
        isCircuitOpen: false,
        isHalfOpen: false,
        circuitOpenTime: null,
        halfOpenAttempts: 0,
        lastHalfOpenAttemptTime: null,
        successStreak: 0,
      }
      this.healthTracker.set(printerName, health)
    }
    return health
  }

  /** For everybody who only wants to know: it hands out no trial. */
  isBlocking(printerName: string): { remaining_sec: number } | null {
    const health = this.healthTracker.get(printerName)
    if (!health || !this.isResting(health)) return null
    const end = (health.circuitOpenTime ?? 0) + this.config.circuitOpenDuration
    return { remaining_sec: Math.ceil((end - Date.now()) / 1000) }
  }

  /** For the printer's loop alone, just before it sends: a half-open breaker gives its trial away. */
  canSend(printerName: string): CanSendResult {
    const health = this.getHealth(printerName)
    if (this.isResting(health)) return { canSend: false, reason: 'circuit_open' }
    if (health.isCircuitOpen) this.turnHalfOpen(printerName, health)
    if (!health.isHalfOpen) return { canSend: true, reason: 'normal' }
    if (health.halfOpenAttempts >= this.config.halfOpenMaxAttempts) {
      if (isRecent(health.lastHalfOpenAttemptTime ?? 0, this.config.halfOpenRetryWindow)) {
        return { canSend: false, reason: 'half_open_limit' }
      }
      // The trial never told how it ended; without a new one the printer would be refused for good.
      health.halfOpenAttempts = 0
    }
    health.halfOpenAttempts++
    health.lastHalfOpenAttemptTime = Date.now()
    return { canSend: true, reason: 'half_open' }
  }

  recordSuccess(printerName: string): void {
    const health = this.getHealth(printerName)
    health.consecutiveFails = 0
    if (!health.isHalfOpen || ++health.successStreak < this.config.successThreshold) return
    health.isHalfOpen = false
    health.successStreak = 0
    this.tell(printerName, 'recovered', bt('recovered'))
  }

  recordFailure(printerName: string, errorType = 'unknown'): void {
    const health = this.getHealth(printerName)
    // A bad file says nothing about the printer.
    if (errorType === 'order_related') return
    const count = ++health.consecutiveFails
    if (health.isHalfOpen) this.open(printerName, health, bt('paused'))
    else if (count >= this.config.consecutiveFailThreshold) {
      this.open(printerName, health, bt('pausedCount', { count }))
    }
  }

  reset(printerName: string): void {
    const health = this.healthTracker.get(printerName)
    if (!health) return
    health.isCircuitOpen = false
    health.isHalfOpen = false
    health.halfOpenAttempts = 0
    health.consecutiveFails = 0
  }

  recoverExpired(): void {
    for (const [printerName, health] of this.healthTracker) {
      if (health.isCircuitOpen && !this.isResting(health)) this.turnHalfOpen(printerName, health)
    }
  }

  private isResting({ isCircuitOpen, circuitOpenTime }: PrinterHealth) {
    return isCircuitOpen && isRecent(circuitOpenTime ?? 0, this.config.circuitOpenDuration)
  }

  private open(printerName: string, health: PrinterHealth, message: string) {
    health.isHalfOpen = false
    health.isCircuitOpen = true
    health.circuitOpenTime = Date.now()
    health.halfOpenAttempts = 0
    this.tell(printerName, 'circuit_open', message)
  }

  private turnHalfOpen(printerName: string, health: PrinterHealth) {
    health.isCircuitOpen = false
    health.isHalfOpen = true
    health.halfOpenAttempts = 0
    this.tell(printerName, 'half_open', bt('recoveredRetrying'))
  }
}
