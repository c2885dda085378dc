/*
 * Turns a partial set of settings into changes of the shared appConfig and of the parts of the
 * program that act on them. A table holds one step per setting, which converts or checks the
 * value, stores it and informs whoever depends on it. The steps run one at a time, and one that
 * throws is logged without stopping the rest. The reply says success even then; a failed autostart
 * is the one failure it names, beside the result of the save.
 */
import { safeSendToRenderer } from '../../modules/base/safe-send'
import type { ConfigUpdateReply } from '../../shared/bridge/requests'
import { getLanguage, setLanguage, t } from '../../shared/messages'
import type { AppConfig } from '../../shared/records/app-config'
import type { ShellContext } from '../context'
import { printerWatch } from '../printer-watch'
import { setClosePassword } from '../settings/config'
import { setAutostart } from '../upkeep/autostart'

/** Applies the settings that `changes` carries, one after the other, and saves them whatever fails. */
export async function updateAppConfig(
  ctx: ShellContext,
  changes: Partial<AppConfig>,
): Promise<ConfigUpdateReply> {
  const { appConfig } = ctx
  let autostartFailed = false

  const steps: Partial<Record<keyof AppConfig, (value: unknown) => unknown>> = {
    minimize_to_tray: (value) => {
      appConfig.minimize_to_tray = Boolean(value)
    },
    auto_start: async (value) => {
      appConfig.auto_start = Boolean(value)
      // Set before the wait, so that a setAutostart that throws still counts as failed: the loop
      // below catches the error and the flag stays true.
      autostartFailed = true // until the answer says otherwise
      autostartFailed = !(await setAutostart(appConfig.auto_start)).success
    },
    is_dark: (value) => {
      const is_dark = Boolean(value)
      const changed = is_dark !== appConfig.is_dark
      appConfig.is_dark = is_dark
      if (changed) safeSendToRenderer(ctx.getMainWindow(), 'theme-changed', { is_dark })
    },
    check_update_on_startup: (value) => {
      appConfig.check_update_on_startup = Boolean(value)
      const checker = ctx.getUpdateChecker()
      // Not awaited, so later settings do not wait for the checker. The loop's catch would
      // therefore miss a rejection, which needs its own.
      if (appConfig.check_update_on_startup) checker?.start().catch(tellFailure)
      else checker?.stop()
    },
    is_voice: (value) => {
      appConfig.is_voice = Boolean(value)
    },
    printer_status_source: (value) => {
      if (value !== 'go' && value !== 'legacy') {
        console.warn('[System] unknown source of printer states:', value)
        return
      }
      const changed = value !== appConfig.printer_status_source
      appConfig.printer_status_source = value
      appConfig.printer_status_source_origin = 'user'
      if (changed) printerWatch.applySourceChange(value)
    },
    language: (value) => {
      setLanguage(value)
      // Stores what getLanguage() reports after the change, not the raw value that was sent.
      appConfig.language = getLanguage()
    },
    close_password: setClosePassword,
    auto_retry_failed: (value) => {
      const hours = Number(value)
      const changed = hours !== appConfig.auto_retry_failed
      appConfig.auto_retry_failed = hours
      // An unchanged one leaves the clock alone, which would begin anew.
      const handler = changed && ctx.getAutoPrintQueueHandler()
      if (!handler) return
      if (hours > 0) handler.enableFailedRetry?.(hours)
      else handler.pauseFailedRetry?.()
    },
  }

  // The order is that of the table, whatever the order in `changes`, and a key without a step is
  // passed over.
  for (const [name, apply] of Object.entries(steps)) {
    const value = changes[name as keyof AppConfig]
    // Undefined alone means not sent; false, 0 and null are applied.
    if (value === undefined) continue
    try {
      await apply(value)
    } catch (error) {
      tellFailure(error)
    }
  }
  const diskSaved = ctx.saveLocalConfig()
  if (!autostartFailed) return { success: true, diskSaved }
  const message = t('main.ipc.registrySyncFailed')
  return { success: true, diskSaved, autostartFailed, message }
}

const tellFailure = (error: unknown) => console.error('[System] setting not applied:', error)
