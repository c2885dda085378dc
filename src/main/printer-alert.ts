import type { BrowserWindow } from 'electron'
import { notBuilt } from '../shared/not-built'

export type AlertResult = { success: true } | { success: false; reason?: string; error?: string }

/** Speaks and beeps through the main window's page. */
export function playPrinterAlert(
  ...args: [
    printer: { printerName?: string; printerAlias?: string },
    window: BrowserWindow | null | undefined,
  ]
): Promise<AlertResult> {
  return notBuilt('playPrinterAlert', args)
}
