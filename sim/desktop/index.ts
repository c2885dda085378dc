/**
 * Stands in for the module `electron` where there is no Windows: the program's windows are pages of a
 * real Chromium, everything else is simulated on the PC's folder. Types are those of the real module.
 */
import type * as Electron from 'electron'
import { app as simApp } from './app'
import { browser } from './browser'
import { BrowserWindow as SimBrowserWindow } from './browser-window'
import { followStarter, starterPipe } from './control'
import { dialog as simDialog } from './dialog'
import { nativeTheme as simNativeTheme, screen as simScreen } from './display'
import { instanceOwner } from './instance-lock'
import { ipcMain as simIpcMain } from './ipc-main'
import { note } from './log'
import { Menu as SimMenu } from './menu'
import { nativeImage as simNativeImage } from './native-image'
import { Notification as SimNotification } from './notification'
import { powerMonitor as simPowerMonitor, powerSaveBlocker as simPowerSaveBlocker } from './power'
import { findShopHosts } from './program-requests'
import { serveScreen } from './remote-screen'
import { safeStorage as simSafeStorage } from './safe-storage'
import { session as simSession } from './session'
import { shell as simShell } from './shell'
import { loud } from './stand-in'
import { Tray as SimTray } from './tray'

const as = <T>(standIn: unknown) => standIn as T

export const app = as<Electron.App>(simApp)
export const BrowserWindow = as<typeof Electron.BrowserWindow>(
  loud('BrowserWindow', SimBrowserWindow),
)
export const dialog = as<Electron.Dialog>(simDialog)
export const ipcMain = as<Electron.IpcMain>(simIpcMain)
export const Menu = as<typeof Electron.Menu>(loud('Menu', SimMenu))
export const nativeImage = as<typeof Electron.nativeImage>(simNativeImage)
export const nativeTheme = as<Electron.NativeTheme>(simNativeTheme)
export const Notification = as<typeof Electron.Notification>(loud('Notification', SimNotification))
export const powerMonitor = as<Electron.PowerMonitor>(simPowerMonitor)
export const powerSaveBlocker = as<Electron.PowerSaveBlocker>(simPowerSaveBlocker)
export const safeStorage = as<Electron.SafeStorage>(simSafeStorage)
export const screen = as<Electron.Screen>(simScreen)
export const session = as<typeof Electron.session>(simSession)
export const shell = as<Electron.Shell>(simShell)
export const Tray = as<typeof Electron.Tray>(loud('Tray', SimTray))

/** An error that the program leaves to the platform is told and ends nothing. */
function staysInMemory(error: Error) {
  if (process.listenerCount('uncaughtException') > 1) return
  console.error(error)
  const title = 'A JavaScript error occurred in the main process'
  simDialog.showErrorBox(title, `Uncaught Exception:\n${error?.stack ?? error}`)
}

// A program, other than a test of one module, begins with what takes longest.
if (process.env.SIM_PROGRAM === String(process.pid)) {
  note('start', { pid: process.pid, args: process.argv.slice(2) })
  findShopHosts()
  if (!instanceOwner()) void browser()
  if (starterPipe) followStarter(starterPipe)
  process.on('uncaughtException', staysInMemory)
  const { SIM_SCREEN_PORT: screenPort } = process.env
  if (screenPort && !instanceOwner()) serveScreen(Number(screenPort))
}
