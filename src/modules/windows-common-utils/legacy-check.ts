import { addressInPort, bareServerName, pcOfShare } from '../../shared/printer-host'
import { getCimPrinterStatus } from './cim-status'
import { getPrinterStatusFast, getPrinterStatusFastUncached, isNotFound } from './fast-status'
import { isBusy, isHostReachable } from './host-reachability'
import { isListed } from './listed-printers'
import { getPrinterPnPStatus, isNotConnected } from './pnp-presence'
import { isSpoolerStopped } from './spooler-service'
import type { PrePrintVerdict, PrinterRecord } from './types'
import {
  blocked,
  CANNOT_ASK,
  detectedErrorText,
  isAtWork,
  NOT_CONNECTED,
  NOT_INSTALLED,
  ready,
  SWITCHED_OFF,
  undecided,
} from './verdicts'

/** Values of `PrinterStatus`: offline, stopped printing, and unknown, which does not answer. */
const GONE = [7, 6, 2]

/** Decides from Windows' own queries. */
export async function checkByQueries(printerName: string): Promise<PrePrintVerdict> {
  const [device, fast] = await Promise.all([
    getPrinterPnPStatus(printerName),
    getPrinterStatusFast(printerName),
  ])
  if (isNotConnected(device)) {
    const { status: pnpStatus, problem: pnpProblem, matchedName } = device
    return blocked('not_connected', NOT_CONNECTED, { pnpStatus, pnpProblem, matchedName })
  }
  if (isNotFound(fast) && !(await isListed(printerName))) {
    return blocked('offline', NOT_INSTALLED, {})
  }
  const query = fast.success ? fast : await getCimPrinterStatus(printerName)
  if (query.success) return judge(printerName, query.data)
  if ((await isListed(printerName)) === false) return blocked('offline', NOT_INSTALLED, {})
  // Whoever sends something to a print service that is down gets an error, and loses an order.
  return (await isSpoolerStopped()) ? blocked('offline', CANNOT_ASK, {}) : undecided(CANNOT_ASK)
}

async function judge(printerName: string, data: PrinterRecord): Promise<PrePrintVerdict> {
  const printerStatus = toNumber(data.PrinterStatus)
  const detectedErrorState = toNumber(data.DetectedErrorState)
  const portName = data.PortName ?? ''
  const workOffline = data.WorkOffline

  const isGone = GONE.includes(printerStatus)
  const host = isGone
    ? pcOfShare(portName)
    : pcOfShare(portName) ||
      addressInPort(portName) ||
      bareServerName(data.ServerName ?? '') ||
      pcOfShare(data.Name || printerName)
  const isHostAway =
    host !== '' && !(await isHostReachable(host)) && !(await holdsItsPort(printerName, host))
  if (isGone || isHostAway || /^(true|1)$/i.test(String(workOffline))) {
    // Only a host that does not answer is named: the shopkeeper would go to a PC that runs.
    const message = isHostAway
      ? `共享打印机的主机"${host}"未开机或已断网，打印机无法连接`
      : SWITCHED_OFF
    const resolvedHost = host || null
    return blocked('offline', message, { printerStatus, workOffline, portName, resolvedHost })
  }

  const fault = detectedErrorText(detectedErrorState)
  const { ExtendedPrinterStatus: extended } = data
  console.log(
    `[WindowsCommonUtils] ${printerName}: status ${printerStatus}, error state ${detectedErrorState}, work offline ${workOffline}, extended status ${extended}`,
  )
  console.log(`[WindowsCommonUtils] ${printerName}: ${fault ?? 'no hardware fault'}`)
  return fault
    ? blocked('hardware_error', fault, { detectedErrorState, printerStatus, portName })
    : ready({ printerStatus, portName })
}

/** The record above may be older than the job that keeps the printer busy. */
async function holdsItsPort(printerName: string, host: string) {
  if (!(await isBusy(host))) return false
  const query = await getPrinterStatusFastUncached(printerName)
  return query.success && isAtWork(query.data)
}

/** PowerShell gives numbers, the script host texts. */
const toNumber = (value: unknown) => Number.parseInt(String(value), 10)
