import { t } from '../../../shared/message-lookup'
import { isRecent } from '../../../shared/recent'
import { LOG_ACTIONS } from '../../base/local-logger'
import { logError, logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { WindowsCommonUtils } from '../../windows-common-utils'
import type { GateCheckResult } from '../types'
import { isWatchSourceActive } from './offline-flag'

const MAX_QUEUE_SIZE = 50
const STUCK = /Error|Failed|Paused|Offline|Deleted|Blocked/

const allow = (status: string): GateCheckResult => ({ success: true, canContinue: true, status })

/**
 * Asks Windows itself whether a printer may get a file, for a handler without the health checker. Only a
 * finding refuses: a question that fails does not.
 */
export async function checkByQueries(
  handler: Handler,
  printerName: string,
): Promise<GateCheckResult> {
  const tag = `[AutoPrintQueueHandlerV2] 打印机"${printerName}"`
  const warn = (text: string, value?: unknown) =>
    logWarn(LOG_ACTIONS.GATE_PROBE, `${tag}${text}`, value)
  const refuse = (status: string, reason: string | null): GateCheckResult => {
    const error = handler._formatErrorMessage(printerName, reason)
    return { success: false, canContinue: false, status, error }
  }
  try {
    // The old queries and the watch helper judge by different standards.
    if (isWatchSourceActive()) return allow('unknown')

    const verdict = await WindowsCommonUtils.checkPrinterErrors(printerName)
    if (!verdict.success) {
      warn('状态查询失败:', verdict.errorMessage)
      const answer = await WindowsCommonUtils.getCimPrinterStatusInternal(printerName)
      const port = (answer.success && answer.data.PortName) || ''
      const test = handler._isNetworkPrinter(port) && (await testPort(handler, port))
      return test ? refuse('network_unreachable', test) : allow('query_failed')
    }
    if (verdict.hasError) {
      warn('状态异常:', verdict.errorMessage)
      return refuse(verdict.errorType ?? 'error', verdict.errorMessage)
    }

    const port = networkPortOf(handler, printerName, verdict.details?.portName)
    const test = port && (await testPort(handler, port))
    if (test) {
      warn('网络连接测试失败:', test)
      return refuse('network_unreachable', test)
    }

    const backlog = await findBacklog(printerName, warn)
    return backlog ? refuse(...backlog) : allow('ready')
  } catch (error) {
    logError(LOG_ACTIONS.GATE_PROBE, `${tag}提交前检查异常，继续打印:`, error)
    return allow('check_exception')
  }
}

/** Too many jobs before this one, of which one may be stuck. */
async function findBacklog(
  printerName: string,
  warn: (text: string, value?: unknown) => void,
): Promise<[status: string, reason: string] | null> {
  const list = await WindowsCommonUtils.getPrintJobs(printerName)
  if (!list.success) {
    warn('打印队列查询失败，跳过积压检查:', list.error || 'unknown')
    return null
  }
  const count = list.jobs.length
  if (count <= MAX_QUEUE_SIZE) return null
  warn(`打印队列中有${count}个任务`)
  const isStuck = list.jobs.some(({ JobStatus }) => STUCK.test(String(JobStatus)))
  return isStuck
    ? ['queue_error', t('main.terr.queueStuck')]
    : ['queue_busy', t('main.terr.queueBusy', { count })]
}

/** What keeps the host of a network port from answering. */
async function testPort(handler: Handler, portName: string): Promise<string | null> {
  const test = await handler._checkNetworkPrinterConnection(portName)
  return test.success ? null : test.error
}

/** Nothing for a local printer. A port that was named a moment ago need not be named again. */
function networkPortOf(handler: Handler, printerName: string, named = '') {
  const known = handler._networkPrinterCache.get(printerName)
  if (known && isRecent(known.timestamp, handler._networkCacheExpiry)) {
    return known.isNetwork ? known.portName || named : ''
  }
  if (!named) return ''
  const isNetwork = handler._isNetworkPrinter(named)
  handler._networkPrinterCache.set(printerName, {
    isNetwork,
    portName: named,
    timestamp: Date.now(),
  })
  return isNetwork ? named : ''
}
