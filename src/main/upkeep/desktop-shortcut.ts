/*
 * Makes sure that some desktop shortcut starts this program, and creates one if none does. A state
 * file in the data folder remembers the version last checked, so that an operator who deletes the
 * shortcut is not given it back at each start; a marker file overrides this. The search covers the
 * user's desktop and the public one and goes by target, not by name. Failures end up in the
 * returned result or the log and are not thrown at the caller.
 */
import fs from 'node:fs'
import path from 'node:path'
import { app, shell } from 'electron'
import { readJsonObject } from '../json-object'
import { PRODUCT_NAME, resolveAppUserModelId } from '../settings/notification-identity'
import { getEffectiveVersion } from '../settings/version'

/** The name that the installer gives its shortcut too. */
const DESKTOP_SHORTCUT_NAME = `${PRODUCT_NAME}.lnk`
const SHORTCUT_STATE_FILE = '.shortcut_selfcheck.json'
const FRESH_INSTALL_MARKER = '.reinstall_marker'

/**
 * `created: false` with a null error means that Windows declined without an exception; `error`
 * alone means that the check itself broke off.
 */
type ShortcutCheck =
  | { skipped: true }
  | { existing: string }
  | { created: boolean; error: string | null }
  | { error: string }

/** Brings back a desktop shortcut that vanished: once a version, and while the installation is new. */
export function ensureDesktopShortcutSync(): ShortcutCheck | undefined {
  if (!app.isPackaged || process.platform !== 'win32') return undefined
  try {
    return ensureShortcut()
  } catch (error) {
    console.error('[Main][Integrity] shortcut check failed:', (error as Error).message)
    return { error: (error as Error).message }
  }
}

function ensureShortcut(): ShortcutCheck {
  const dataFolder = app.getPath('userData')
  const version = getEffectiveVersion()
  const stateFile = path.join(dataFolder, SHORTCUT_STATE_FILE)
  const state = readJsonObject(stateFile)
  const isFreshInstall = fs.existsSync(path.join(dataFolder, FRESH_INSTALL_MARKER))
  // With 1.0.0 recorded and 1.1.0 running the check goes on; at the next start of 1.1.0 it stops
  // here unless the marker exists.
  if (!isFreshInstall && state.shortcutCheckedVersion === version) return { skipped: true }

  const desktop = findDesktop()
  // Returns before the state is written, so the same version looks again at the next start.
  if (!desktop) {
    console.warn('[Main][Integrity] no desktop folder: the shortcut is checked at the next start')
    return { skipped: true }
  }
  const result = findOrCreate(desktop)
  try {
    // Recorded whatever the result was, so a failed creation is not repeated at each start. The
    // spread keeps fields that others put into the file.
    fs.writeFileSync(stateFile, JSON.stringify({ ...state, shortcutCheckedVersion: version }))
  } catch (error) {
    console.warn('[Main][Integrity] shortcut check not recorded:', (error as Error).message)
  }
  return result
}

/**
 * Electron throws when it cannot tell the folder, which counts here the same as a folder that does
 * not exist.
 */
function findDesktop() {
  try {
    const desktop = app.getPath('desktop')
    return fs.existsSync(desktop) ? desktop : undefined
  } catch {
    return undefined
  }
}

function findOrCreate(desktop: string): ShortcutCheck {
  const publicDesktop = path.join(process.env.PUBLIC || 'C:\\Users\\Public', 'Desktop')
  // A shortcut on the public desktop shows up on the user's desktop too, so a second one would be
  // a duplicate.
  const existing = findDesktopShortcutForExe(desktop) ?? findDesktopShortcutForExe(publicDesktop)
  if (existing) return { existing }
  const result = createShortcut(path.join(desktop, DESKTOP_SHORTCUT_NAME))
  if (result.created) console.log('[Main][Integrity] desktop shortcut created')
  else console.warn('[Main][Integrity] desktop shortcut not created:', result.error)
  return result
}

function createShortcut(file: string) {
  const program = app.getPath('exe')
  try {
    // A file of this name can exist although the search found nothing: it starts another program
    // or cannot be read. It is then overwritten.
    const created = shell.writeShortcutLink(file, fs.existsSync(file) ? 'replace' : 'create', {
      target: program,
      cwd: path.dirname(program),
      description: `${PRODUCT_NAME} - 自助打印系统`,
      icon: program,
      iconIndex: 0,
      appUserModelId: resolveAppUserModelId(app),
    })
    return { created, error: null }
  } catch (error) {
    return { created: false, error: (error as Error).message }
  }
}

/** The shortcut in a folder that starts this very program, whatever the operator called it. */
export function findDesktopShortcutForExe(folder: string): string | undefined {
  const program = comparable(app.getPath('exe'))
  return listShortcuts(folder).find((file) => {
    try {
      return comparable(shell.readShortcutLink(file).target) === program
    } catch {
      // An unreadable shortcut counts as no match, and the search goes on with the next.
      return false
    }
  })
}

function listShortcuts(folder: string) {
  try {
    const names = fs.readdirSync(folder).filter((name) => name.toLowerCase().endsWith('.lnk'))
    return names.map((name) => path.join(folder, name))
  } catch {
    // A folder that is missing or may not be read has no shortcuts, so the other desktop is still
    // searched.
    return []
  }
}

/**
 * Windows paths ignore case, so `C:\App\X.EXE` and `c:\app\x.exe` have to compare equal.
 */
const comparable = (file: string) => path.resolve(file).toLowerCase()
