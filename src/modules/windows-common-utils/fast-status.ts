import { askThroughCache, caches, printerKey } from './caches'
import { runScript, vbText } from './script-host'
import type { PrinterRecord, PrinterStatusQuery } from './types'

const TIME_LIMIT_MS = 8000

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
  `  lines = lines & "${line}:" & Trim("" & match.${property}) & vbCrLf`

/**
 * An exact match wins wherever it stands; without one the first printer counts whose name holds the
 * wanted one or is a part of it. With flag 32 a failing query fails at once, not in the loop.
 */
const scriptFor = (printerName: string) => `On Error Resume Next
Set service = GetObject("winmgmts:{impersonationLevel=impersonate}!\\\\.\\root\\cimv2")
If Err.Number <> 0 Then WScript.Quit 1
Set printers = service.ExecQuery("SELECT ${Object.values(LINES).join(', ')} FROM Win32_Printer", "WQL", 32)
If Err.Number <> 0 Then WScript.Quit 1

target = LCase(${vbText(printerName.trim())})
isExact = False
isFound = False
For Each printer In printers
  If Err.Number <> 0 Then WScript.Quit 1
  candidate = ""
  candidate = LCase(Trim("" & printer.Name))
  If candidate = target And Not isExact Then
    Set match = printer
    isExact = True
    isFound = True
  ElseIf candidate <> "" And Not isFound Then
    If InStr(candidate, target) > 0 Or InStr(target, candidate) > 0 Then
      Set match = printer
      isFound = True
    End If
  End If
  Err.Clear
Next
If Err.Number <> 0 Then WScript.Quit 1

lines = "NOT_FOUND"
If isFound Then
  lines = ""
${Object.entries(LINES).map(tellLine).join('\n')}
End If
Set files = CreateObject("Scripting.FileSystemObject")
Set answer = files.CreateTextFile(WScript.ScriptFullName & ".out", True, True)
answer.Write lines
answer.Close
`

/** How the spooler sees a printer, told by the script host in a quarter of PowerShell's time. */
export function getPrinterStatusFast(printerName: string): Promise<PrinterStatusQuery> {
  const { _printerStatusFastCache: cache, _printerStatusFastCacheTTL: timeToLive } = caches
  const key = `fast_${printerKey(printerName)}`
  return askThroughCache(cache, timeToLive, key, () => getPrinterStatusFastUncached(printerName))
}

/** An error with "NOT_FOUND" means that Windows does not list the printer; all others tell nothing. */
export async function getPrinterStatusFastUncached(
  printerName: string,
): Promise<PrinterStatusQuery> {
  const run = await runScript('psf', scriptFor(printerName), TIME_LIMIT_MS)
  if (!run.success) return { success: false, error: run.error }
  const { answer } = run
  if (!answer) return { success: false, error: 'cscript 无输出' }
  // Only at the start: the word may also stand in a printer's name.
  if (answer.startsWith('NOT_FOUND')) return { success: false, error: answer.slice(0, 200) }
  const data: PrinterRecord = {}
  for (const [line, property] of Object.entries(LINES)) {
    data[property] = new RegExp(`^${line}:(.*)$`, 'm').exec(answer)?.[1]?.trim() ?? ''
  }
  if (!data.Name) return { success: false, error: '解析失败: 无 NAME 字段' }
  return { success: true, data, method: 'cscript_fast' }
}
