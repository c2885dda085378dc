import { isRecent } from '../../shared/recent'
import { askThroughCache, askTogether, caches, printerKey } from './caches'
import { isListed } from './listed-printers'
import { runScript } from './script-host'
import type { PrinterRecord, PrinterStatusQuery } from './types'

const TIME_LIMIT_MS = 8000
/** Who asks later than that after a reading began gets one of his own. */
const SHARED_MS = 1000
const UNKNOWN_MS = 60_000

/** The lines of an answer, and the properties of the printer that they tell. */
const LINES = {
  NAME: 'Name',
  STATUS: 'PrinterStatus',
  EXTSTATUS: 'ExtendedPrinterStatus',
  ERRSTATE: 'DetectedErrorState',
  OFFLINE: 'WorkOffline',
  PORT: 'PortName',
  SERVER: 'ServerName',
  SHARENAME: 'ShareName',
  NETWORK: 'Network',
} as const

const tellLine = ([line, property]: string[]) =>
  `  lines = lines & "${line}:" & Trim("" & printer.${property}) & vbCrLf`

/** Stands alone ahead of each printer's lines, and once more at the end. */
const NEXT = 'PRINTER'

/** With flag 32 a failing query fails at once, not in the loop. */
const SCRIPT = `On Error Resume Next
Set service = GetObject("winmgmts:{impersonationLevel=impersonate}!\\\\.\\root\\cimv2")
If Err.Number <> 0 Then WScript.Quit 1
Set printers = service.ExecQuery("SELECT ${Object.values(LINES).join(', ')} FROM Win32_Printer", "WQL", 32)
If Err.Number <> 0 Then WScript.Quit 1

lines = "${NEXT}" & vbCrLf
For Each printer In printers
  If Err.Number <> 0 Then WScript.Quit 1
${Object.entries(LINES).map(tellLine).join('\n')}
  lines = lines & "${NEXT}" & vbCrLf
  Err.Clear
Next
If Err.Number <> 0 Then WScript.Quit 1

Set files = CreateObject("Scripting.FileSystemObject")
Set answer = files.CreateTextFile(WScript.ScriptFullName & ".out", True, True)
answer.Write lines
answer.Close
`

type Reading = { success: true; printers: PrinterRecord[] } | { success: false; error: string }

const running = new Map<string, Promise<Reading>>()
/** When Windows did not know a printer, by `printerKey`. */
const unknownSince = new Map<string, number>()

const NOT_FOUND = { success: false, error: 'NOT_FOUND' } as const

/** Windows answered, and does not list the printer. All other failures tell nothing. */
export const isNotFound = (query: PrinterStatusQuery) =>
  !query.success && query.error.startsWith(NOT_FOUND.error)

/** How the spooler sees a printer, told by the script host in a quarter of PowerShell's time. */
export function getPrinterStatusFast(printerName: string): Promise<PrinterStatusQuery> {
  const { _printerStatusFastCache: cache, _printerStatusFastCacheTTL: timeToLive } = caches
  const key = `fast_${printerKey(printerName)}`
  return askThroughCache(cache, timeToLive, key, () => getPrinterStatusFastUncached(printerName))
}

/**
 * The same, read now; see `isNotFound`. A printer that Windows does not know is not looked up again for a
 * minute, unless it appears in the platform's list: orders for many such names would hold up all others.
 */
export async function getPrinterStatusFastUncached(
  printerName: string,
): Promise<PrinterStatusQuery> {
  const key = printerKey(printerName)
  const since = unknownSince.get(key) ?? 0
  if (isRecent(since, UNKNOWN_MS) && !(await isListed(printerName))) return NOT_FOUND
  const reading = await askTogether(running, '', readPrinters, SHARED_MS)
  if (!reading.success) return reading
  const data = await findPrinter(reading.printers, key)
  if (data) return { success: true, data, method: 'cscript_fast' }
  for (const [name, moment] of unknownSince) {
    if (!isRecent(moment, UNKNOWN_MS)) unknownSince.delete(name)
  }
  unknownSince.set(key, Date.now())
  return NOT_FOUND
}

/** One script tells of all printers, whoever asks for whichever. */
async function readPrinters(): Promise<Reading> {
  const run = await runScript('psf', SCRIPT, TIME_LIMIT_MS)
  if (!run.success) return { success: false, error: run.error }
  if (!run.answer) return { success: false, error: 'cscript 无输出' }
  // A full disk may have cut it off.
  if (!run.answer.endsWith(NEXT)) return { success: false, error: '解析失败: 无 NAME 字段' }
  const [, ...parts] = run.answer.split(new RegExp(`^${NEXT}$`, 'm'))
  return { success: true, printers: parts.map(readRecord) }
}

function readRecord(part: string): PrinterRecord {
  const record: PrinterRecord = {}
  for (const [line, property] of Object.entries(LINES)) {
    record[property] = new RegExp(`^${line}:(.*)$`, 'm').exec(part)?.[1]?.trim() ?? ''
  }
  return record
}

/**
 * An exact match wins wherever it stands. Without one the first printer counts whose name holds the wanted one
 * or is a part of it, unless the platform tells that there is none of this name: Windows calls a printer that
 * is set up again "Laser (Copy 1)", and prints nothing on it for "Laser".
 */
async function findPrinter(
  printers: PrinterRecord[],
  wanted: string,
): Promise<PrinterRecord | undefined> {
  const find = (isMeant: (name: string) => boolean) =>
    printers.find(({ Name }) => Name && isMeant(printerKey(Name)))
  const same = find((name) => name === wanted)
  const similar = same ?? find((name) => name.includes(wanted) || wanted.includes(name))
  const isOther = similar && !same && (await isListed(wanted)) === false
  return isOther ? undefined : similar
}
