import { printerWatch } from '../../main/printer-watch'
import type { PrinterPoolReading } from '../../main/printer-watch/types'
import { isListed } from './listed-printers'
import { getPrinterPnPStatus, isNotConnected } from './pnp-presence'
import type { PrePrintVerdict } from './types'
import {
  blocked,
  NOT_CONNECTED,
  NOT_INSTALLED,
  OFFLINE,
  ready,
  undecided,
  watchErrorText,
} from './verdicts'

/** Decides from the watch helper alone; nothing when it is not the source in force. */
export async function checkPrinterErrorsViaWatch(
  givenName: string,
  { fresh = false }: { fresh?: boolean } = {},
): Promise<PrePrintVerdict | undefined> {
  if (!printerWatch.isWatchSourceEnabled()) return undefined
  // As the helper's list has it.
  const printerName = givenName.trim()
  const letPass = (reason: string, message: string) => {
    printerWatch.recordFallback(printerName, reason)
    return failOpenVerdict(message)
  }
  if (printerWatch.degraded) return letPass('degraded', '打印机状态服务降级中，暂不拦截')
  await printerWatch.ensureWatch([printerName])
  const entry = fresh
    ? await printerWatch.getFreshPrinterState(printerName)
    : printerWatch.getPrinterState(printerName)
  if (!entry) return letPass('no_pool', '打印机状态初始化中，暂不拦截')
  if (entry.stale) return letPass('stale', '打印机状态数据过期，暂不拦截')
  if (entry.state === 'unknown') {
    // The helper cannot tell a printer that is gone from a question that failed.
    if ((await isListed(printerName)) === false) return blocked('offline', NOT_INSTALLED, {})
    return letPass('unknown', '打印机状态查询失败，暂不拦截')
  }
  const verdict = entry.state === 'normal' ? await confirm(printerName, entry) : judgeFault(entry)
  return verdict ?? letPass('unrecognized', '打印机状态无法识别，暂不拦截')
}

/** What the helper has told of a printer by itself, so that nobody needs to be asked. */
export function lastSeenFault(givenName: string): string | undefined {
  if (!printerWatch.isWatchSourceEnabled() || printerWatch.degraded) return undefined
  const entry = printerWatch.getPrinterState(givenName.trim())
  return (entry && !entry.stale && judgeFault(entry)?.errorMessage) || undefined
}

export const failOpenVerdict = (message: string): PrePrintVerdict => ({
  ...undecided(message),
  details: { source: 'watch_failopen' },
})

const detailsOf = ({ statusBits, jobs, portName, serverName }: PrinterPoolReading) => ({
  source: 'watch_pool',
  statusBits,
  jobs,
  portName,
  serverName,
})

/** A device that was taken off looks normal to the spooler as soon as its jobs are gone. */
async function confirm(printerName: string, entry: PrinterPoolReading): Promise<PrePrintVerdict> {
  const details = detailsOf(entry)
  const device = await getPrinterPnPStatus(printerName)
  if (!isNotConnected(device)) return ready(details)
  const { status: pnpStatus, problem: pnpProblem } = device
  const reading = { ...details, watchErrorType: 'not_connected', pnpStatus, pnpProblem }
  return blocked('not_connected', NOT_CONNECTED, reading)
}

function judgeFault(entry: PrinterPoolReading): PrePrintVerdict | undefined {
  const { errorType: watchErrorType, errorDetail } = entry
  const details = { ...detailsOf(entry), watchErrorType }
  const offline = OFFLINE[watchErrorType]
  if (offline) return blocked('offline', offline, details)
  if (watchErrorType !== 'hardware_error') return undefined
  const message = watchErrorText(errorDetail) ?? '硬件出现问题'
  return blocked('hardware_error', message, { ...details, errorDetail })
}
