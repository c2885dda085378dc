import { delay } from '../../../shared/time-limit'
import { LOG_ACTIONS } from '../../base/local-logger'
import { logError, logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { PrinterHealthChecker } from '../../printer-health-checker'
import type { GateProbeConfig, ProbeResult } from '../../printer-health-checker/types'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { noteProbe } from './log'
import { probeOfflineFlagAdaptive, saysOffline } from './offline-flag'

/** Between the flag that says "online" and the look that confirms it, in milliseconds. */
const CONFIRM_MS = 1000

/** The printer under suspicion. */
export interface Suspect {
  printerName: string
  checker: PrinterHealthChecker
  /** how lines of the operation log begin */
  tag: string
}

/**
 * The pre-print check, a source of its own, may call a printer offline that seems well. Its failed queries
 * and hardware faults are no veto.
 */
export async function findOfflineVeto(printerName: string) {
  const verdict = await WindowsCommonUtils.checkPrinterErrors(printerName)
  const { hasError, canContinue, errorType } = verdict
  const isOffline = errorType === 'offline' || errorType === 'not_connected'
  return hasError && !canContinue && isOffline ? verdict : null
}

/**
 * Watches a printer that was found offline for a few seconds, since many are only waking up. It counts as
 * back when its flag, a whole probe a second later and the pre-print check agree.
 */
export async function isBackWithinWindow(
  suspect: Suspect,
  { offlineRetryCount, offlineRetryDelayMs }: GateProbeConfig,
  handler: Handler,
): Promise<boolean> {
  const started = Date.now()
  const window = offlineRetryCount * offlineRetryDelayMs
  const step = Math.min(handler.OFFLINE_RETRY_POLL_INTERVAL_MS, offlineRetryDelayMs)
  const samples = Math.max(offlineRetryCount, Math.ceil(window / step))
  for (let taken = 0; taken < samples; taken++) {
    const left = started + window - Date.now()
    if (taken >= offlineRetryCount && left <= -handler.OFFLINE_RETRY_TAIL_ALLOWANCE_MS) break
    if (left > 0) await delay(Math.min(step, left))
    const sample = await probeOfflineFlagAdaptive(suspect.printerName)
    if (!sample.success || saysOffline(sample.data)) continue
    const outcome = await confirmOnline(suspect)
    if (outcome !== 'doubtful') return outcome === 'back'
  }
  return false
}

async function confirmOnline({
  printerName,
  checker,
  tag,
}: Suspect): Promise<'back' | 'faulty' | 'doubtful'> {
  await delay(CONFIRM_MS)
  const again = await checker.detectWindowsPrinterStatus(printerName)
  if (again?.status === 'error') {
    logError(LOG_ACTIONS.GATE_PROBE, `${tag}复核确认硬件异常，停止等待恢复`)
    return 'faulty'
  }
  if (again?.status !== 'normal') {
    const text = `${tag}复核状态为${again?.status ?? 'none'}，双重确认未通过`
    logWarn(LOG_ACTIONS.GATE_PROBE, text)
    return 'doubtful'
  }
  const started = Date.now()
  const veto = await findOfflineVeto(printerName)
  if (!veto) return 'back'
  noteProbe('warn', {
    scene: 'probe_timing',
    phase: 'cross_verdict',
    printer: printerName,
    cross_check_ms: Date.now() - started,
    has_error: veto.hasError,
    error_type: veto.errorType ?? 'none',
    blocked: true,
  })
  const text = `${tag}交叉检查仍为脱机（${veto.errorMessage}），不采信连续正常读数`
  logWarn(LOG_ACTIONS.GATE_PROBE, text)
  return 'doubtful'
}

/** After a window in vain: the reason for refusing, or null for a printer that was only overlooked. */
export async function explainOffline(
  { printerName, tag }: Suspect,
  first: ProbeResult,
): Promise<string | null> {
  const veto = await findOfflineVeto(printerName)
  if (veto) {
    logWarn(LOG_ACTIONS.GATE_PROBE, `${tag}二次检查确认脱机:`, veto.errorMessage)
    return veto.errorMessage ?? ''
  }
  const { type, message } = first.details
  if (type === 'host_unreachable') return '宿主电脑未开机或已断网，请检查电脑状态'
  if (type !== 'not_found') return message || '打印机状态异常'
  const arbiter = await WindowsCommonUtils.checkPrinterErrors(printerName)
  const { success, hasError, errorMessage } = arbiter
  if (success && !hasError) {
    logWarn(LOG_ACTIONS.GATE_PROBE, `${tag}快通道未找到，打印前检查正常，按漏检放行`)
    return null
  }
  const text = `${tag}未找到，仲裁 success=${success} hasError=${hasError}，门控拒绝放行`
  logError(LOG_ACTIONS.GATE_PROBE, text)
  return errorMessage || message || '打印机状态异常'
}
