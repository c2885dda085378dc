import { askThroughCache, caches, printerKey } from './caches'
import { executePowerShell } from './command-runners'
import { quoted } from './powershell-text'
import type { PrinterRecord, PrinterStatusQuery } from './types'

const TIME_LIMIT_MS = 8000

/** `State`, `JobCount`, `Duplex` and `Color` are null on today's Windows. */
const PROPERTIES =
  'Name, PrinterStatus, State, ExtendedPrinterStatus, DetectedErrorState, WorkOffline, JobCount, PortName, DriverName, Duplex, Color, ServerName, Network, ShareName'

/** A name for the query language of Windows' management data, which knows no doubled quotes. */
const wqlText = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`

const scriptFor = (printerName: string) => `$ErrorActionPreference = 'Stop'
$filter = ${quoted(`Name = ${wqlText(printerName)}`)}
try {
  $found = Get-CimInstance -ClassName Win32_Printer -Filter $filter | Select-Object ${PROPERTIES} | ConvertTo-Json -Compress
  '---CIM_SPLIT---'
  $found
} catch { '---CIM_SPLIT---ERR_CIM' }
try {
  $found = Get-WmiObject -Class Win32_Printer -Filter $filter | Select-Object ${PROPERTIES} | ConvertTo-Json -Compress
  '---WMI_SPLIT---'
  $found
} catch { '---WMI_SPLIT---ERR_WMI' }`

/** The spooler's view of a printer through PowerShell, for when the script host gives none. */
export function getCimPrinterStatus(printerName: string): Promise<PrinterStatusQuery> {
  const { _printerStatusCache: cache, _printerStatusCacheTTL: timeToLive } = caches
  return askThroughCache(cache, timeToLive, printerKey(printerName), () =>
    getCimPrinterStatusInternal(printerName),
  )
}

export async function getCimPrinterStatusInternal(
  printerName: string,
): Promise<PrinterStatusQuery> {
  const run = await executePowerShell(scriptFor(printerName), { timeout: TIME_LIMIT_MS })
  // A marker stands at the start of its line, where no printer's name can stand.
  const [, cim = '', wmi = ''] = run.success
    ? run.stdout.split(/^---(?:CIM|WMI)_SPLIT---/m).map((part) => part.trim())
    : []
  const fromCim = readRecord(cim)
  if (fromCim) return { success: true, data: fromCim, method: 'win32_cim' }
  const fromWmi = readRecord(wmi)
  if (fromWmi) return { success: true, data: fromWmi, method: 'wmi_win32' }
  return { success: false, error: `无法查询打印机状态: ${printerName}`, method: 'all_failed' }
}

/** Finds the record among warnings that may stand around it. */
function readRecord(part: string): PrinterRecord | undefined {
  if (part.startsWith('ERR_')) return undefined
  try {
    const [json = part] = /[[{].*[\]}]/s.exec(part) ?? []
    const [record] = [JSON.parse(json)].flat()
    return record && 'PrinterStatus' in record ? record : undefined
  } catch {
    return undefined
  }
}
