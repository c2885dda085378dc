import type { BrowserWindow } from './browser-window'

/** All windows of the program, oldest first. */
export const openWindows = new Set<BrowserWindow>()
