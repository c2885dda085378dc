import { delay, within } from '../../../shared/time-limit'
import { LOG_ACTIONS } from '../../base/local-logger'
import { logError } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { PrinterHealthChecker } from '../../printer-health-checker'
import { CONFIG } from '../../printer-health-checker/check-times'
import type { GateProbeConfig, ProbeResult } from '../../printer-health-checker/types'
import { mayAddress } from '../../windows-common-utils/distant-names'
import { NOT_INSTALLED, watchErrorText } from '../../windows-common-utils/verdicts'
import type { GateDecision, GateStatus } from '../types'
import { noteProbe } from './log'
import {
  explainOffline,
  findOfflineVeto,
  isBackWithinWindow,
  type Suspect,
} from './offline-evidence'

const SLOW_PROBE_MS = 3000
const PAUSE_LIMIT_MS = 2000

/** The query failed, which says nothing about the printer. */
const CHANNEL_FAILURES: ReadonlySet<string> = new Set([
  'query_failed',
  'parse_error',
  'local_shared_parse_error',
  'watch_degraded',
  'watch_no_pool',
  'watch_stale',
  'watch_unknown',
  'watch_unrecognized',
])

const CANNOT_LOOK = '打印机状态探测通道不可用，稍后自动重试'

/** The real look at a printer behind a decision of the gate. */
export const gateProbe = {
  /** For the gate alone, which shares it among all who ask. It fails when a query does. */
  async _resolvePrinterHealthGateUncached(
    this: Handler,
    printerName: string,
    caller = '',
  ): Promise<GateDecision> {
    const tag = `[AutoPrintQueueHandlerV2] ${caller && `[${caller}] `}打印机"${printerName}"`
    const checker = this.printerHealthChecker
    if (!checker) {
      logError(LOG_ACTIONS.GATE_PROBE, `${tag}健康检查模块未初始化，门控拒绝放行`)
      return refuse('unknown', '打印机健康检查模块不可用，为防止误打印已阻止本任务')
    }
    const isAllowed = await mayAddress(printerName)
    if (isAllowed === undefined) return refuse('probe_failed', CANNOT_LOOK)
    if (!isAllowed) return refuse('offline', NOT_INSTALLED)
    const patience = patienceOf(checker)
    const first = await lookFirst(checker, printerName)
    if (!first) {
      return refuse('probe_failed', '打印机状态探测无返回（查询通道不可用），稍后自动重试')
    }
    const message = first.details?.message || '打印机状态异常'
    // The device layer is sure at once.
    if (first.details?.type === 'not_connected') return refuse('not_connected', message)
    const isOnlyPaused = isUnclear(first) && (await isPaused(this, printerName))
    switch (isOnlyPaused ? 'normal' : first.status) {
      case 'normal': {
        // Windows may call a network printer ready long after it was switched off.
        const isNetwork = checker.isLastProbeNetwork(printerName)
        const veto = isNetwork ? await findOfflineVeto(printerName) : null
        return veto ? refuse('offline', veto.errorMessage) : pass()
      }
      case 'error':
        // The watch helper's probe calls every fault "abnormal hardware".
        return refuse('error', watchErrorText(String(first.details?.errorDetail)) ?? message)
      case 'offline': {
        const suspect: Suspect = { printerName, checker, tag }
        if (await isBackWithinWindow(suspect, patience, this)) return pass()
        const reason = await explainOffline(suspect, first)
        return reason === null ? pass() : refuse('offline', reason)
      }
      default:
        return lookAgain(this, checker, printerName, first, patience)
    }
  },

  _isProbeChannelFailure(details: { type?: string } | null | undefined): boolean {
    return CHANNEL_FAILURES.has(details?.type ?? '')
  },
}

const pass = (): GateDecision => ({ pass: true, status: 'normal' })

const refuse = (status: GateStatus, errorMsg: string | null): GateDecision => ({
  pass: false,
  status,
  errorMsg: errorMsg ?? '',
})

/** Windows' record calls a paused printer neither well nor faulty. */
const isUnclear = ({ status, details }: ProbeResult) =>
  status === 'pending_normal' || details?.type === 'confirmed_pending_as_offline'

/** It takes jobs, and prints them once somebody resumes it. The print service may hang. */
const isPaused = ({ _printerLooks }: Handler, printerName: string) =>
  within(PAUSE_LIMIT_MS, _printerLooks.pauses.since(performance.now(), printerName).answer, false)

async function lookFirst(checker: PrinterHealthChecker, printerName: string) {
  const started = Date.now()
  const first = await checker.detectWindowsPrinterStatus(printerName)
  const probe_ms = Date.now() - started
  if (probe_ms > SLOW_PROBE_MS) {
    noteProbe('warn', {
      scene: 'probe_timing',
      phase: 'first_probe',
      printer: printerName,
      probe_ms,
      probe_status: first?.status ?? 'none',
    })
  }
  return first
}

/** A state that one look could not tell gets a second one. */
async function lookAgain(
  handler: Handler,
  checker: PrinterHealthChecker,
  printerName: string,
  first: ProbeResult,
  { stateConfirmMinSamples, stateConfirmProbeDelayMs }: GateProbeConfig,
): Promise<GateDecision> {
  const isUnknown = first.status === 'unknown'
  const looks = [first]
  if (!isUnknown || stateConfirmMinSamples > 1) {
    await delay(stateConfirmProbeDelayMs)
    const second = await checker.detectWindowsPrinterStatus(printerName)
    if (second?.status === 'normal') return pass()
    looks.push(second)
  }
  const told = (isUnknown ? first : looks[1])?.details?.message
  // Nobody could look, so the order waits instead of failing.
  if (looks.some((look) => handler._isProbeChannelFailure(look?.details))) {
    return refuse('probe_failed', told || CANNOT_LOOK)
  }
  return isUnknown
    ? refuse('unknown', told || '打印机状态未知，请检查打印机连接')
    : refuse('pending_normal', told || '打印机状态异常')
}

function patienceOf(checker: PrinterHealthChecker): GateProbeConfig {
  const config: Partial<GateProbeConfig> = checker.getGateProbeConfig?.() ?? {}
  return {
    stateConfirmMinSamples: config.stateConfirmMinSamples ?? CONFIG.STATE_CONFIRM_MIN_SAMPLES,
    stateConfirmProbeDelayMs:
      config.stateConfirmProbeDelayMs || CONFIG.STATE_CONFIRM_PROBE_DELAY_MS,
    offlineRetryCount: config.offlineRetryCount || CONFIG.OFFLINE_RETRY_COUNT,
    offlineRetryDelayMs: config.offlineRetryDelayMs || CONFIG.OFFLINE_RETRY_DELAY_MS,
  }
}
