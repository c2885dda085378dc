import type { BrowserWindow } from 'electron'
import { app } from './app'

type Role = 'quit' | 'reload' | 'forceReload' | 'toggleDevTools' | 'minimize' | 'close'

interface Meaning {
  label: string
  accelerator?: string
  run(window?: BrowserWindow): void
}

/** Menu entries that the platform knows by name. Those that edit text are left to the browser. */
export const menuRoles: Record<Role, Meaning> = {
  quit: { label: 'Exit', run: () => app.quit() },
  reload: { label: 'Reload', accelerator: 'Control+R', run: (window) => window?.reload() },
  forceReload: {
    label: 'Force Reload',
    accelerator: 'Control+Shift+R',
    run: (window) => window?.reload(),
  },
  toggleDevTools: {
    label: 'Toggle Developer Tools',
    accelerator: 'Control+Shift+I',
    run: (window) => window?.webContents.toggleDevTools(),
  },
  minimize: { label: 'Minimize', accelerator: 'Control+M', run: (window) => window?.minimize() },
  close: { label: 'Close', accelerator: 'Control+W', run: (window) => window?.close() },
}

const submenu = (...roles: Role[]) => roles.map((role) => ({ role }))

/** What a program has that never says anything about its menu. */
export const defaultMenu = [
  { label: 'File', submenu: submenu('quit') },
  { label: 'View', submenu: submenu('reload', 'forceReload', 'toggleDevTools') },
  { label: 'Window', submenu: submenu('minimize', 'close') },
]
