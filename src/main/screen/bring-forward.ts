import type { BrowserWindow } from 'electron'

/** Brings a window before the operator, wherever it was. */
export function bringForward(window: BrowserWindow): void {
  // Minimised counts as not visible, so it comes first.
  if (window.isMinimized()) window.restore()
  if (!window.isVisible()) window.show()
  window.focus()
}

/** Brings the main window forward, also out of the tray; false when there is none. */
export function bringMainWindowForward(window: BrowserWindow | null): boolean {
  if (!window || window.isDestroyed()) return false
  bringForward(window)
  window.setSkipTaskbar(false)
  return true
}
