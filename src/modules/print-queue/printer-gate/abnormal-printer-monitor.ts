/*
 * Holds the watched printers in a map and feeds their probes through one queue, which a scan timer
 * fills from the back and a kick from the front. Each probe reads the offline flag; enough well
 * readings in a row lead to a veto check, and only when that finds nothing is the printer handed
 * over as restored. The scan also ends watches whose time is up. An entry's `active` flag is
 * cleared when its watch ends, so a probe that is still waiting for an answer notices and drops
 * its result.
 */
import { within } from '../../../shared/time-limit'
import { SWITCHED_OFF } from '../../windows-common-utils/verdicts'
import { type OfflineFlagSample, saysOffline } from './offline-flag'
import { findVeto, type VetoProbes } from './recovery-veto'

/** How a watch ends: the printer was seen to work, or its time was up. */
export type HandoverScene = 'monitor_restore' | 'monitor_forced_restore'
type Fields = Record<string, unknown>

/** Times in milliseconds. What is missing or 0 takes these values. */
const DEFAULTS = {
  intervalMs: 3000,
  normalRecheckMs: 1000,
  probeTimeoutMs: 8000,
  consecutiveNormalLimit: 2,
  maxDurationMs: 300_000,
}

export interface MonitorOptions extends Partial<typeof DEFAULTS> {
  probes: VetoProbes & {
    getPrinterStatusFastUncached(printerName: string): Promise<OfflineFlagSample>
  }
  log?: ((scene: string, printerName: string, fields: Fields) => void) | null
  onHandover?: ((printerName: string, scene: HandoverScene) => void) | null
}

/**
 * One watch. `judge` holds on to this object while it waits, so the end of a watch must be marked
 * on the object itself and not just by removing it from the map.
 */
export interface MonitorEntry {
  active: boolean
  probeInFlight: boolean
  consecutiveNormal: number
  startTime: number
  recheckTimer: NodeJS.Timeout | null
  /** what was found last to be wrong with it */
  cause?: string
}

/**
 * Watches printers that refuse to print until they are well again, or for five minutes. It probes one
 * printer at a time, since each probe may start a process.
 */
export class AbnormalPrinterMonitor {
  readonly monitors = new Map<string, MonitorEntry>()
  readonly probeQueue: string[] = []
  /**
   * True from the start of a probe until its `finally`, the veto check included; it is what keeps
   * probes from overlapping.
   */
  probing = false
  scanTimer: NodeJS.Timeout | null = null

  private readonly probes: MonitorOptions['probes']
  private readonly log: NonNullable<MonitorOptions['log']>
  private readonly onHandover: NonNullable<MonitorOptions['onHandover']>
  private readonly limits = { ...DEFAULTS }

  constructor(options: MonitorOptions) {
    this.probes = options.probes
    this.log = options.log ?? (() => {})
    this.onHandover = options.onHandover ?? (() => {})
    for (const name of Object.keys(DEFAULTS) as (keyof typeof DEFAULTS)[]) {
      this.limits[name] = options[name] || DEFAULTS[name]
    }
  }

  start(printerName: string, startTime = Date.now()): void {
    // A repeated start keeps the first start time and the count of well readings, so it cannot
    // prolong a watch.
    if (this.monitors.has(printerName)) return
    // `startTime` may lie in the past. The time limit and the reported total both count from it,
    // so a printer that was already faulty for two minutes is watched for about three more.
    this.monitors.set(printerName, {
      active: true,
      probeInFlight: false,
      consecutiveNormal: 0,
      startTime,
      recheckTimer: null,
    })
    this.log('monitor_start', printerName, {})
    this._ensureScanTimer()
    this.kick(printerName)
  }

  /** Has a watched printer probed before all others. */
  kick(printerName: string): void {
    const entry = this.monitors.get(printerName)
    // A running probe is about to give a fresh answer, so no second one is queued behind it.
    if (!entry?.active || entry.probeInFlight) return
    // The probe that is queued now, or waits already, takes the place of the recheck.
    cancelRecheck(entry)
    if (this.probeQueue.includes(printerName)) return
    this.probeQueue.unshift(printerName)
    this._ensureScanTimer()
    this._drainProbeQueue()
  }

  isActive(printerName: string): boolean {
    return this.monitors.get(printerName)?.active ?? false
  }

  noteCause(printerName: string, cause: string): void {
    const entry = this.monitors.get(printerName)
    // Replaces an earlier cause, whereas an offline reading fills it in only when there is none.
    if (entry) entry.cause = cause
  }

  causeOf(printerName: string): string | undefined {
    return this.monitors.get(printerName)?.cause
  }

  /** Ends every watch without a word, for a program that ends. */
  stop(): void {
    // Removing entries from a Map while looping over it is allowed. A running probe is not
    // aborted; it finds its entry inactive and ends silently.
    for (const [printerName, entry] of this.monitors) this.forget(printerName, entry)
    this.probeQueue.length = 0
  }

  _ensureScanTimer(): void {
    // One timer serves all printers. It is unreferenced, so it does not keep the process alive.
    this.scanTimer ??= setInterval(() => this._enqueueDuePrinters(), this.limits.intervalMs).unref()
  }

  _enqueueDuePrinters(): void {
    // Works on a copy, because a handover removes the entry and its callback may start a new
    // watch, which a live loop would visit in the same pass.
    for (const [printerName, entry] of [...this.monitors]) {
      // A printer that is queued or being probed is passed over for the time limit too, so its
      // watch ends at a later scan.
      if (!entry.active || entry.probeInFlight || this.probeQueue.includes(printerName)) continue
      cancelRecheck(entry)
      const age = Date.now() - entry.startTime
      // A clock that was set back must not lengthen the watch.
      if (age > this.limits.maxDurationMs || age < 0) {
        this._handover(printerName, 'monitor_forced_restore', { reason: 'max_duration_5min' })
      } else this.probeQueue.push(printerName)
    }
    this._drainProbeQueue()
  }

  _drainProbeQueue(): void {
    // `probe` sets `probing` before it first waits, so the loop stops after starting one. Names
    // whose watch has ended are skipped, and the next is tried.
    while (!this.probing) {
      const printerName = this.probeQueue.shift()
      if (printerName === undefined) return
      const entry = this.monitors.get(printerName)
      if (entry?.active) void this.probe(printerName, entry)
    }
  }

  /** The second look comes sooner than the next scan; it is needed all the same. */
  _scheduleRecoveryRecheck(printerName: string, entry: MonitorEntry): void {
    entry.recheckTimer ??= setTimeout(() => {
      entry.recheckTimer = null
      this.kick(printerName)
    }, this.limits.normalRecheckMs).unref()
  }

  _handover(printerName: string, scene: HandoverScene, fields: Fields = {}): void {
    const entry = this.monitors.get(printerName)
    // The entry goes before anybody is told, so the callback already sees the printer as unwatched
    // and can start it anew.
    if (entry) this.forget(printerName, entry)
    this.log(scene, printerName, fields)
    this.onHandover(printerName, scene)
  }

  private forget(printerName: string, entry: MonitorEntry) {
    entry.active = false
    cancelRecheck(entry)
    this.monitors.delete(printerName)
    // The scan timer lives as long as there is a watch; the next `start` creates it again.
    if (this.monitors.size || !this.scanTimer) return
    clearInterval(this.scanTimer)
    this.scanTimer = null
  }

  private async probe(printerName: string, entry: MonitorEntry) {
    this.probing = true
    entry.probeInFlight = true
    const started = Date.now()
    try {
      await this.judge(printerName, entry, started)
    } catch (error) {
      // A probe that throws says nothing good about the printer, so the streak begins again from
      // 0.
      entry.consecutiveNormal = 0
      const reason = (error as Error | undefined)?.message || 'unknown'
      this.log('monitor_probe_error', printerName, { reason, probe_ms: Date.now() - started })
    } finally {
      entry.probeInFlight = false
      // Must be cleared before the queue is drained, or the loop there would not run and the next
      // printer would wait for another kick or scan.
      this.probing = false
      this._drainProbeQueue()
    }
  }

  private async judge(printerName: string, entry: MonitorEntry, started: number) {
    const sample = await within<OfflineFlagSample, OfflineFlagSample>(
      this.limits.probeTimeoutMs,
      this.probes.getPrinterStatusFastUncached(printerName),
      { success: false, error: 'probe_timeout' },
    )
    // The watch may have ended during the wait; its late reading must neither be logged nor
    // schedule a recheck.
    if (!entry.active) return
    const probe_ms = Date.now() - started
    if (!sample.success) {
      entry.consecutiveNormal = 0
      const reason = sample.error || 'unknown'
      this.log('monitor_probe_failed', printerName, { reason, probe_ms })
      return
    }
    const work_offline = saysOffline(sample.data)
    // With a limit of 2, the readings well, offline, well, well count 1, 0, 1, 2, and only the
    // last one leads on.
    const consecutive_normal = work_offline ? 0 : entry.consecutiveNormal + 1
    entry.consecutiveNormal = consecutive_normal
    // The watch helper's flag stands for every fault.
    if (work_offline && !sample.via) entry.cause ??= SWITCHED_OFF
    const isWell = consecutive_normal >= this.limits.consecutiveNormalLimit
    if (!work_offline && !isWell) this._scheduleRecoveryRecheck(printerName, entry)
    this.log('monitor_probe', printerName, { work_offline, consecutive_normal, probe_ms })
    if (!isWell) return
    // Asked only after the flag has looked well often enough. It runs within the same probe, so
    // other printers wait for it as well.
    const veto = await findVeto(this.probes, printerName)
    if (!entry.active) return
    if (veto) {
      // After a veto the full number of well readings is needed again before the next check, and
      // the next scan takes the first of them.
      entry.consecutiveNormal = 0
      entry.cause = veto.cause
      this.log(veto.scene, printerName, veto.fields)
      return
    }
    const total_elapsed_ms = Date.now() - entry.startTime
    this._handover(printerName, 'monitor_restore', { consecutive_normal, total_elapsed_ms })
  }
}

function cancelRecheck(entry: MonitorEntry) {
  // `clearTimeout` ignores undefined, so an entry without a pending recheck can be passed too.
  clearTimeout(entry.recheckTimer ?? undefined)
  entry.recheckTimer = null
}
