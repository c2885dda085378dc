import path from 'node:path'
import { app } from 'electron'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'

/** The folders that the download-folder cleaner looks after besides the default one; may be empty. */
export interface CleanerFolders {
  monitorDir: string
  downloadDir: string
}

const settingsFile = () => path.join(app.getPath('userData'), 'config.json')

/** The configured folders, null when there is no settings file. Fails when it cannot be read. */
export function readCleanerFolders(): CleanerFolders | null {
  const settings = readSettings()
  if (!settings) return null
  return {
    monitorDir: folderIn(settings.monitorDirectory) || folderIn(settings.auto_print_dir),
    downloadDir: folderIn(settings.downloadDirectory) || folderIn(settings.temp_download_dir),
  }
}

/** Keeps the folders that are given; every other setting of the file stays. Fails as reading does. */
export function keepCleanerFolders({ monitorDir, downloadDir }: CleanerFolders): void {
  const settings = readSettings() ?? {}
  if (folderIn(monitorDir)) settings.auto_print_dir = monitorDir
  if (folderIn(downloadDir)) settings.temp_download_dir = downloadDir
  writeStateFileSync(settingsFile(), JSON.stringify(settings, null, 2))
}

/** Settings come from the page and from a file: what is no text is no folder. */
export function folderIn(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function readSettings(): Record<string, unknown> | null {
  const reading = readJsonFile(settingsFile())
  if (reading.state === 'missing') return null
  if (reading.state === 'damaged') throw new Error(reading.damage)
  if (reading.state === 'locked') throw reading.error
  return { ...(reading.value as Record<string, unknown> | null) }
}
