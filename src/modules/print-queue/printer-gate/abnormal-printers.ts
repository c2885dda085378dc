import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { AbnormalPrinterMonitor, type HandoverScene } from './abnormal-printer-monitor'
import { noteProbe } from './log'
import { probeOfflineFlagAdaptive } from './offline-flag'

const VETO_LOG_MS = 30_000

/** The watch over printers that refuse to print. While it lasts, the gate lets nothing through to them. */
export const abnormalPrinters = {
  /** `since`: when it began to look faulty. */
  _startAbnormalPrinterMonitor(this: Handler, printerName: string, since?: number): void {
    this._abnormalMonitor ??= new AbnormalPrinterMonitor({
      probes: {
        getPrinterStatusFastUncached: probeOfflineFlagAdaptive,
        getPrinterPnPStatus: (name) => WindowsCommonUtils.getPrinterPnPStatus(name),
        checkPrinterErrors: (name) => WindowsCommonUtils.checkPrinterErrors(name),
      },
      log: (scene, name, fields) => {
        console.log('[AbnormalPrinterMonitor]', scene, name, fields)
        // The log of the operator keeps conclusions, not single readings.
        if (scene === 'monitor_probe') return
        const isVeto = scene.startsWith('monitor_restore_vetoed')
        if (isVeto && !this._throttleGateLog(`veto:${name}`, VETO_LOG_MS)) return
        noteProbe('warn', { scene, printer: name, ...fields })
      },
      onHandover: (name, scene) => this._handoverAbnormalMonitorToNormalGate(name, scene),
      intervalMs: this.ABNORMAL_MONITOR_INTERVAL_MS,
      normalRecheckMs: this.ABNORMAL_MONITOR_NORMAL_RECHECK_MS,
      probeTimeoutMs: this.ABNORMAL_MONITOR_PROBE_TIMEOUT_MS,
      consecutiveNormalLimit: this.ABNORMAL_MONITOR_CONSECUTIVE_NORMAL,
      maxDurationMs: this.ABNORMAL_MONITOR_MAX_DURATION_MS,
    })
    this._abnormalMonitor.start(printerName, since)
  },

  _isAbnormalMonitorActive(this: Handler, printerName: string): boolean {
    return this._abnormalMonitor?.isActive(printerName) ?? false
  },

  _kickAbnormalMonitor(this: Handler, printerName: string): void {
    this._abnormalMonitor?.kick(printerName)
  },

  /** No free pass: the next order goes through the gate's whole probe. */
  _handoverAbnormalMonitorToNormalGate(
    this: Handler,
    printerName: string,
    scene: HandoverScene,
  ): void {
    this._printerCheckCache.delete(`health_${printerName}`)
    this._printerCheckCache.delete(printerName)
    this._gateBlockCache.delete(printerName)
    // A host that did not answer half a minute ago may be the one that has just come back.
    WindowsCommonUtils._networkProbeCache.clear()
    this._breaker.reset(printerName)
    // After five minutes in vain nobody has seen the printer work: its orders would only fail again.
    if (scene !== 'monitor_restore') return
    this._reviveFailedTasksForPrinter(printerName, scene).catch(() => {})
  },
}
