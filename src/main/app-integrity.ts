import path from 'node:path'
import { app } from 'electron'
// The platform's own `fs` shows an archive as a folder; here it is a file to look for and to copy.
import fs from 'original-fs'

const ARCHIVE = 'app.pack'

let pendingRestoreSource = ''
let isBroken = false
let isRecovered = false
let missingInstallFiles: string[] = []

const isInstalledOnWindows = () => app.isPackaged && process.platform === 'win32'

export const isIntegrityBroken = () => isBroken
export const isIntegrityRecovered = () => isRecovered
export const getMissingInstallFiles = () => missingInstallFiles

function getAppArchiveCandidates() {
  const applicationPath = app.getAppPath()
  const programFolder = path.dirname(app.getPath('exe'))
  return [
    applicationPath,
    path.join(path.dirname(applicationPath), ARCHIVE),
    path.join(programFolder, 'resources', ARCHIVE),
    path.join(programFolder, ARCHIVE),
  ]
}

function getCriticalInstallFiles() {
  const places = [
    ['watchdog', 'watchdog.exe'],
    ['printer-watch', 'printer-watch.exe'],
    ['uninstall-helper.exe'],
  ]
  return places.map((place) => path.join(process.resourcesPath, ...place))
}

/** Looks for the application archive and, when it is gone, for a backup; copies nothing yet. */
export function checkAppIntegritySync() {
  if (!isInstalledOnWindows()) return
  try {
    console.log('[Main][Integrity]', app.isPackaged, app.getPath('exe'), app.getAppPath())
    if (getAppArchiveCandidates().some((file) => fs.existsSync(file))) {
      console.log('[Main][Integrity] the application archive is present')
      return
    }
    pendingRestoreSource = findNewestBackup() ?? ''
    isBroken = !pendingRestoreSource
    console.warn(
      '[Main][Integrity] no application archive; backup:',
      pendingRestoreSource || 'none',
    )
  } catch (error) {
    console.error('[Main][Integrity] check failed:', (error as Error).message)
  }
}

/** By time, not by version: the copy that was written last is the one that last worked. */
function findNewestBackup() {
  const root = path.join(app.getPath('userData'), 'backup')
  if (!fs.existsSync(root)) return undefined
  try {
    const folders = fs.readdirSync(root).flatMap((name) => {
      const folder = path.join(root, name)
      try {
        const info = fs.statSync(folder)
        return info.isDirectory() ? [{ folder, changed: info.mtimeMs }] : []
      } catch {
        return [] // one that cannot be examined must not cost the others
      }
    })
    return folders
      .sort((one, other) => other.changed - one.changed)
      .map(({ folder }) => path.join(folder, ARCHIVE))
      .find((file) => fs.existsSync(file))
  } catch (error) {
    console.error('[Main][Integrity] backups not read:', (error as Error).message)
    return undefined
  }
}

/** Restores the archive for the next start; tells whether there was anything to restore. */
export async function recoverAppIntegrityAsync(): Promise<boolean> {
  if (!pendingRestoreSource) return false
  const source = pendingRestoreSource
  pendingRestoreSource = ''
  for (const target of getAppArchiveCandidates()) {
    if (fs.existsSync(target) || !fs.existsSync(path.dirname(target))) continue
    try {
      await copyWhole(source, target)
      isRecovered = true
      console.log('[Main][Integrity] restored:', target)
      return true
    } catch (error) {
      console.warn('[Main][Integrity] not restored:', (error as Error).message)
    }
  }
  isBroken = true
  return true
}

/** Half a copy under the final name would count as the archive at the next start. */
async function copyWhole(source: string, target: string) {
  const partial = `${target}.partial`
  try {
    await fs.promises.copyFile(source, partial)
    const file = await fs.promises.open(partial, 'r+')
    await file.sync().finally(() => file.close())
    await fs.promises.rename(partial, target)
  } catch (error) {
    await fs.promises.rm(partial, { force: true }).catch(() => {})
    throw error
  }
}

/** Looks for the helper programs, which security software likes to take away. */
export function checkInstallFilesSync(): string[] {
  if (!isInstalledOnWindows()) return missingInstallFiles
  try {
    missingInstallFiles = getCriticalInstallFiles().filter((file) => !fs.existsSync(file))
    if (missingInstallFiles.length) {
      console.warn('[Main][Integrity] missing:', missingInstallFiles.join('; '))
    } else {
      console.log('[Main][Integrity] all helper programs are present')
    }
  } catch (error) {
    console.error('[Main][Integrity] check failed:', (error as Error).message)
  }
  return missingInstallFiles
}
