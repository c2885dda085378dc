import path from 'node:path'
import { app, type BrowserWindow, dialog } from 'electron'
import { UpdateChecker } from './business-modules'
import { registerCspHeadersOnce } from './content-security'
import { startHangWatchdog } from './main/closing/hang-watchdog'
import type { PrinterStatusEvent } from './main/collaborators'
import { printerWatch } from './main/printer-watch'
import { appConfig, loadLocalConfig } from './main/settings/config'
import { getDeviceId } from './main/settings/device-id'
import { getEffectiveVersion } from './main/settings/version'
import { getMissingInstallFiles } from './main/upkeep/app-integrity'
import { setAutostart } from './main/upkeep/autostart'
import { ensureDesktopShortcutSync } from './main/upkeep/desktop-shortcut'
import { startPowerManagement } from './main/upkeep/power-manager'
import { hasUpdateBackupData, restoreUpdateBackupDataAsync } from './main/upkeep/update-backup'
import { startWatchdog } from './main/upkeep/watchdog'
import { createWindow, oncePageLoaded } from './main-window'
import { initializeAutoPrintSystem } from './print-system'
import { initLanguage, t } from './shared/messages'
import { shellState } from './shell-state'
import { stopOnOldWindows } from './windows-version-gate'

/** Runs once the platform is ready. The order is a chain: each line may rely on those above it. */
export async function runStartupSequence(): Promise<void> {
  if (shellState.isSecondInstanceQuit) return
  startHangWatchdog(app)
  if (hasUpdateBackupData()) {
    console.warn('[Main][UpdateBackup] an update left the data aside, it is put back first')
    await restoreUpdateBackupDataAsync()
  }
  loadLocalConfig()
  initLanguage(appConfig.language)
  if (appConfig.auto_start && app.isPackaged) {
    await setAutostart(true).catch((error) => console.warn('[Main] autostart:', error))
  }
  if (stopOnOldWindows()) return

  registerCspHeadersOnce()
  openMainWindow()
  ensureDesktopShortcutSync()
  setImmediate(() =>
    restoreUpdateBackupDataAsync().catch((error) =>
      console.warn('[Main][UpdateBackup] the data was not put back:', error),
    ),
  )
  setTimeout(() => {
    try {
      startPowerManagement()
    } catch (error) {
      console.warn('[Main] power management did not start:', error)
    }
  }, 0)
  startWatchdog()
  printerWatch.start()
  printerWatch.on('printer_status', onPrinterWatchStatus)
}

/** Creates the main window and starts, once its page has loaded, everything that works with it. */
export function openMainWindow() {
  createWindow()
  const contents = shellState.mainWindow?.webContents
  if (contents) oncePageLoaded(contents, () => void onMainWindowLoaded())
}

/** A printer that the watch helper sees failing is refused at once, not at its next task's check. */
export function onPrinterWatchStatus({ name, state }: PrinterStatusEvent) {
  const handler = shellState.autoPrintQueueHandler
  if (!name || !handler?._startAbnormalPrinterMonitor) return
  const watched = handler._isAbnormalMonitorActive?.(name) ?? false
  if (state === 'normal' && watched) handler._kickAbnormalMonitor?.(name)
  const failing = state === 'offline' || state === 'error'
  if (failing && !watched) handler._startAbnormalPrinterMonitor(name)
}

async function onMainWindowLoaded() {
  const window = shellState.mainWindow
  if (window) warnOfMissingFiles(window)
  await initializeAutoPrintSystem()
  // After a crash of the page the next window's own start creates the one update checker.
  if (window && window === shellState.mainWindow) await startUpdateChecker(window)
}

/** The helper programs, which security software likes to take away. */
function warnOfMissingFiles(window: BrowserWindow) {
  const missing = getMissingInstallFiles()
  if (!missing.length) return
  const programFolder = path.dirname(app.getPath('exe'))
  const message = t('main.integrity.missingBody', {
    files: missing.map((file) => `   - ${path.relative(programFolder, file)}`).join('\n'),
    dir: `   ${programFolder}`,
  })
  const title = t('main.integrity.missingTitle')
  void dialog.showMessageBox(window, { type: 'warning', title, message, noLink: true })
}

async function startUpdateChecker(window: BrowserWindow) {
  const deviceId = getDeviceId()
  if (!UpdateChecker || !deviceId) return
  const checker = new UpdateChecker({ mainWindow: window, currentVersion: getEffectiveVersion() })
  shellState.updateChecker = checker
  checker.setDeviceId(deviceId)
  // Also with checking switched off: only the version that follows an install can report on it.
  checker
    .reportPendingUpdateOutcome()
    .catch((error) => console.warn('[Main] the last update was not reported:', error))
  if (shellState.rendererUIReady) checker.setRendererReady()
  if (appConfig.check_update_on_startup !== false) await checker.start()
}
