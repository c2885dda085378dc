import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'

let missingInstallFiles: string[] = []

export const getMissingInstallFiles = () => missingInstallFiles

function getCriticalInstallFiles() {
  const places = [
    ['watchdog', 'watchdog.exe'],
    ['printer-watch', 'printer-watch.exe'],
    ['uninstall-helper.exe'],
  ]
  return places.map((place) => path.join(process.resourcesPath, ...place))
}

/**
 * Looks for the helper programs, which security software likes to take away. The application archive
 * itself is seen to by `archive-restore`, since nothing in it runs when it is gone.
 */
export function checkInstallFilesSync(): string[] {
  if (!app.isPackaged || process.platform !== 'win32') return missingInstallFiles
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
