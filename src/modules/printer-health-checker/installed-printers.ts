import { isRecent } from '../../shared/recent'
import { isVirtualPrinter } from '../../shared/virtual-printers'
import { runScript } from '../windows-common-utils'
import type { PrinterHealthChecker } from '.'
import { CONFIG } from './check-times'
import type { SystemPrinter } from './types'

/** With flag 32 a failing query fails at once, not in the loop. */
const PRINTER_NAMES = `On Error Resume Next
Sub StopOnError
  If Err.Number = 0 Then Exit Sub
  WScript.Echo "ERR:" & Err.Description
  WScript.Quit 1
End Sub
Set service = GetObject("winmgmts:{impersonationLevel=impersonate}!\\\\.\\root\\cimv2")
StopOnError
Set printers = service.ExecQuery("SELECT Name FROM Win32_Printer", "WQL", 32)
StopOnError
For Each printer In printers
  StopOnError
  name = Trim("" & printer.Name)
  If name <> "" Then WScript.Echo name
Next
StopOnError
WScript.Echo "DONE"
`

/** What a script writes to the console; a text that begins with "ERR:" when it did not run. */
export async function runWmiQuery(script: string, timeLimit: number): Promise<string> {
  const run = await runScript('phc', script, timeLimit)
  if (run.success) return run.output.trim()
  if (run.reason !== 'not written') return `ERR:${run.error}`
  return `ERR:写入临时VBScript文件失败: ${run.error.slice(0, 200)}`
}

/** The printers on this PC that print on paper. */
export const installedPrinters = {
  /** Asks the platform and Windows, since each misses some. A failed query is never an empty list. */
  async _getSystemPrintersViaHost(this: PrinterHealthChecker): Promise<SystemPrinter[]> {
    const askedAt = Date.now()
    const isFresh = isRecent(this._systemPrintersCacheTime, this._systemPrintersCacheTTL)
    if (this._systemPrintersCache && isFresh) return this._systemPrintersCache

    const shown = await this._getShownPrinters()
    const listed = await this._getSystemPrintersViaShell().catch((error: Error) => {
      if (!shown?.length) throw error
      this._log('warn', 'the platform alone lists the printers:', error.message)
      return []
    })
    const printers = joinByName(shown ?? [], listed)
    this._systemPrintersCache = printers
    this._systemPrintersCacheTime = askedAt
    return printers
  },

  /** Those that the platform lists; null when it cannot be asked. */
  async _getShownPrinters(this: PrinterHealthChecker): Promise<SystemPrinter[] | null> {
    try {
      const printers = await this.mainWindow?.webContents?.getPrintersAsync()
      if (!printers) throw new Error('there is no main window')
      return printers
        .filter(({ name, displayName }) => !isVirtualPrinter(name, displayName))
        .map(({ name, displayName }) => ({ name, displayName: displayName || name }))
    } catch (error) {
      this._log('warn', 'the platform lists no printers:', (error as Error).message)
      return null
    }
  },

  async _getSystemPrintersViaShell(this: PrinterHealthChecker): Promise<SystemPrinter[]> {
    const answer = await runWmiQuery(PRINTER_NAMES, CONFIG.SHELL_LIST_TIMEOUT_MS)
    if (answer.startsWith('ERR:')) {
      throw new Error(`VBScript查询打印机列表失败: ${answer.slice(0, 120)}`)
    }
    const end = answer.lastIndexOf('DONE')
    if (end < 0) throw new Error('VBScript查询打印机列表无结束标记（查询未正常完成）')
    const names = answer.slice(0, end).split(/\r?\n/)
    return names
      .map((name) => name.trim())
      .filter((name) => name && !isVirtualPrinter(name))
      .map((name) => ({ name, displayName: name }))
  },
}

/** What the platform says of a printer counts more. */
function joinByName(shown: SystemPrinter[], listed: SystemPrinter[]) {
  const printers = new Map(shown.map((printer) => [printer.name.toLowerCase(), printer]))
  for (const printer of listed) {
    const key = printer.name.toLowerCase()
    if (!printers.has(key)) printers.set(key, printer)
  }
  return [...printers.values()]
}
