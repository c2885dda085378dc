import { thisPc } from '../pc'
import { readWindowsState } from '../windows/state'

/** `desktop-faults.json` among the PC's Windows state: what goes wrong there. Read at each call. */
export interface DesktopFaults {
  /** another program holds the single-instance lock */
  lockRefused?: boolean
  /** a new window fails with this text */
  windowCreation?: string
  /** every page fails to load with this code, e.g. -6 */
  loadFailure?: number
  /** clearing the pages' stored data fails with this text */
  clearStorage?: string
  /** the installed printers cannot be listed */
  printerList?: string
  /** known folders that the system cannot name, e.g. "desktop" */
  missingFolders?: string[]
  /** files that the installed program lacks from its next start on, e.g. "icon.ico" */
  missingFiles?: string[]
  /** the application archive cannot be opened while the program starts; so many starts */
  archiveHeld?: number
  /** the system has given up the sleep blocker */
  sleepBlockerLapsed?: boolean
  /** no per-user data protection */
  protectionUnavailable?: boolean
  /** protected bytes cannot be read back */
  unprotectFails?: boolean
  notificationsUnsupported?: boolean
  /** a download ends in this state, or never */
  download?: 'cancelled' | 'interrupted' | 'never'
  /** shortcuts cannot be read */
  shortcutUnreadable?: boolean
  /** shortcuts cannot be written */
  shortcutRefused?: boolean
  /** opening a file or an address fails with this text */
  open?: string
}

export function fault<K extends keyof DesktopFaults>(name: K): DesktopFaults[K] {
  return readWindowsState(thisPc().windows, 'desktop-faults')[name]
}
