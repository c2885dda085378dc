import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'

/** The folders that the download-folder cleaner looks after besides the default one; may be empty. */
export interface CleanerFolders {
  monitorDir: string
  downloadDir: string
}

const settingsFile = () => path.join(app.getPath('userData'), 'config.json')

/** The configured folders, null when there is no settings file. Fails when it does not parse. */
export function readCleanerFolders(): CleanerFolders | null {
  if (!fs.existsSync(settingsFile())) return null
  const settings = JSON.parse(fs.readFileSync(settingsFile(), 'utf8'))
  return {
    monitorDir: settings.monitorDirectory || settings.auto_print_dir || '',
    downloadDir: settings.downloadDirectory || settings.temp_download_dir || '',
  }
}

/** Keeps the folders that are given; every other setting of the file stays. Fails as reading does. */
export function keepCleanerFolders({ monitorDir, downloadDir }: CleanerFolders): void {
  const file = settingsFile()
  const settings = fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {}
  if (monitorDir) settings.auto_print_dir = monitorDir
  if (downloadDir) settings.temp_download_dir = downloadDir
  fs.writeFileSync(file, JSON.stringify(settings, null, 2))
}
