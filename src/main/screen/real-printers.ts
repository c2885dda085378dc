import type { BrowserWindow } from 'electron'
import { runShellLine } from '../../modules/base/windows-command'
import type { SystemPrinterEntry } from '../../shared/bridge/requests'
import { isVirtualPrinter } from '../../shared/virtual-printers'

/** The printers installed on this computer that print on paper; none without a window to ask through. */
export async function listRealPrinters(
  window: BrowserWindow | null,
): Promise<SystemPrinterEntry[]> {
  if (!window || window.isDestroyed()) return []
  try {
    const [printers, defaultName] = await Promise.all([
      window.webContents.getPrintersAsync(),
      getDefaultPrinterName(),
    ])
    return printers
      .filter(({ name, displayName }) => !isVirtualPrinter(name, displayName))
      .map(({ name, displayName }) => ({
        name,
        displayName: displayName || name,
        isDefault: name === defaultName,
      }))
  } catch (error) {
    console.error('[Main] printers not listed:', error)
    return []
  }
}

/** In its own code page Windows may have no characters for the printer's name. */
const DEFAULT_PRINTER =
  'chcp 65001 >nul & reg query "HKCU\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows" /v Device'

/** The platform lists the printers but doesn't say which is the default; Windows keeps it as `name,driver,port`. */
async function getDefaultPrinterName(): Promise<string | undefined> {
  const { stdout } = await runShellLine(DEFAULT_PRINTER, { timeLimit: 2000 })
  return /\sREG_SZ\s+([^,]+),/.exec(stdout)?.[1]
}
