import { playPrinterAlert } from '../../../main/screen/printer-alert'
import { t } from '../../../shared/message-lookup'
import { isRecent } from '../../../shared/recent'
import { LOG_ACTIONS } from '../../base/local-logger'
import { logWarn } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { BreakerStatus } from './circuit-breaker'
import { hasWokenUp } from './waking-up'

const SILENCE_MS = 5 * 60_000
const LONGEST_SILENCE_MS = 60 * 60_000

/** How the shop hears of a printer's trouble. */
export const printerNotices = {
  /**
   * Not awaited by anybody; at most once a printer and type in five minutes, and ever more rarely for what has waited
   * for long.
   */
  _triggerPrinterAlert(
    this: Handler,
    printerName: string,
    errorType = 'printer_related',
    waitedMs = 0,
  ): void {
    const key = `${printerName}::${errorType}`
    const silence = Math.max(SILENCE_MS, Math.min(waitedMs / 2, LONGEST_SILENCE_MS))
    if (isRecent(this._alertedPrinters.get(key) ?? 0, silence)) return
    this._alertedPrinters.set(key, Date.now())
    const isWatched = this._isAbnormalMonitorActive(printerName)
    if (errorType !== 'printer_related' || !isWatched) call(this, printerName, errorType)
    else {
      void hasWokenUp(this, printerName).then((isWell) => {
        if (isWell) this._alertedPrinters.delete(key)
        else call(this, printerName, errorType)
      })
    }
  },

  _notifyPrinterStatusChange(
    this: Handler,
    printerName: string,
    status: BreakerStatus,
    message: string,
  ): void {
    const timestamp = Date.now()
    this._safeSend('printer-health-status-changed', { printerName, status, message, timestamp })
  },
}

function call(handler: Handler, printerName: string, errorType: string) {
  const printerAlias = handler._printerAliasMap.get(printerName)
  handler._safeSend('printer-error-detected', {
    printerName,
    ...(printerAlias && { printerAlias }),
    errorType,
    message: t('main.queue.printerError', { name: printerAlias || printerName }),
    timestamp: Date.now(),
  })
  void speak(handler, printerName, printerAlias)
}

/** Silent where the settings say so. */
async function speak({ mainWindow }: Handler, printerName: string, printerAlias = '') {
  const result = await playPrinterAlert({ printerName, printerAlias }, mainWindow)
  if (result.success || !result.error) return
  const line = '[AutoPrintQueueHandlerV2] 语音播报检查或执行失败:'
  logWarn(LOG_ACTIONS.GATE_PROBE, line, result.error)
}
