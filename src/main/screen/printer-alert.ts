/*
 * Turns a printer's name and alias into a sentence in the current language, wraps it with the
 * tones into a script and has the window's page run it. Failures on the way are logged and come
 * back as a result instead of being thrown.
 */
import type { BrowserWindow } from 'electron'
import { getLanguage, t } from '../../shared/messages'
import { withoutPc } from '../../shared/printer-host'
import { appConfig } from '../settings/config'
import { alertScript } from './printer-alert-script'

export type AlertResult = { success: true } | { success: false; reason?: string; error?: string }

/** Speaks and beeps through the main window's page. Without a window nobody is there to hear it. */
export async function playPrinterAlert(
  printer: { printerName?: string; printerAlias?: string } = {},
  window?: BrowserWindow | null,
): Promise<AlertResult> {
  if (appConfig.is_voice === false) return { success: false, reason: 'voice disabled' }
  try {
    const script = alertScript(sentenceFor(printer), getLanguage())
    // The script catches its own speech and sound errors, so success doesn't prove that anything
    // was heard.
    if (window && !window.isDestroyed()) await window.webContents.executeJavaScript(script)
    return { success: true }
  } catch (error) {
    console.warn('[Main] 打印机异常提醒失败:', error)
    return { success: false, error: error instanceof Error ? error.message : String(error) }
  }
}

/** Backslashes would be read out. */
function sentenceFor({
  printerName,
  printerAlias,
}: {
  printerName?: string
  printerAlias?: string
}) {
  const name = withoutPc(`${printerName ?? ''}`.trim())
    .replaceAll('\\', ' ')
    .trim()
  const alias = `${printerAlias ?? ''}`.trim().replaceAll('\\\\', ' ').trim()
  // An alias equal to the cleaned name would be said twice, so the general prefix is used instead.
  const isKnownByAlias = alias && alias !== name
  const spoken = isKnownByAlias ? `${alias} ${name}` : `${t('main.voice.printerPrefix')}${name}`
  return t('main.voice.abnormal', { name: spoken })
}
