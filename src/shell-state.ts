import type { BrowserWindow } from 'electron'
import { flags } from './main/closing/exit-flag'
import type {
  PrinterHealthChecker,
  PrintQueueHandler,
  TerminalSocketClient,
  UpdateChecker,
} from './main/collaborators'
import type { DirectoryListener } from './modules/auto-print/directory-listener'
import type { UnifiedQueueManager } from './modules/unified-queue-manager'

/** How a window was shown when its page crashed; the next window is shown the same way. */
export interface WindowState {
  skipTaskbar: boolean
  visible: boolean
  minimized: boolean
  maximized: boolean
}

/**
 * The instances that live as long as the program or its window. Always read here at the moment of use:
 * they are created late, and some are replaced when the window is rebuilt.
 */
export const shellState = {
  mainWindow: null as BrowserWindow | null,
  unifiedQueueManager: null as UnifiedQueueManager | null,
  directoryListener: null as DirectoryListener | null,
  autoPrintQueueHandler: null as PrintQueueHandler | null,
  printerHealthChecker: null as PrinterHealthChecker | null,
  terminalSocketClient: null as TerminalSocketClient | null,
  updateChecker: null as UpdateChecker | null,

  /** the page is ready for the update checker's events */
  rendererUIReady: false,
  pendingWindowStateRestore: null as WindowState | null,
  /**
   * The start or a crash recovery is about to build the main window. Until it has, nobody else builds
   * one, and having no window is no reason to quit.
   */
  windowExpected: true,
  /** the main window has been shown, or put into the tray, for the first time */
  windowPlaced: false,

  /** another instance runs already and this one is only on its way out */
  isSecondInstanceQuit: false,
  /** the updater has handed over to the installer */
  isUpdating: false,
  /** the platform has been asked to quit */
  isQuitting: false,
}

/** Whether the program is on its way out: nothing may be started, printed or rebuilt any more. */
export const isEnding = () => flags.forceQuit || shellState.isUpdating || shellState.isQuitting

/** The main window while it can be used. */
export function liveMainWindow(): BrowserWindow | null {
  return shellState.mainWindow && !shellState.mainWindow.isDestroyed()
    ? shellState.mainWindow
    : null
}
