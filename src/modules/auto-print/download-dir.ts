import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { trueAgeOf } from './made-in-this-run'

export const DEFAULT_DOWNLOAD_DIR_NAME = 'print_downloads'

/** Every file of an order goes here; a folder in it holds what one printer prints of one order. */
export function getDefaultDownloadDir(): string {
  return path.join(os.tmpdir(), DEFAULT_DOWNLOAD_DIR_NAME)
}

/** The path comes back in any case: whoever writes there meets the real error. */
export function ensureDownloadDir(dir: string): string {
  try {
    fs.mkdirSync(dir, { recursive: true })
  } catch (error) {
    console.warn(`[DownloadDir] ${dir} was not created:`, error)
  }
  return dir
}

export function getOrCreateDefaultDownloadDir(): string {
  return ensureDownloadDir(getDefaultDownloadDir())
}

/** As the downloader names them, whole: a customer's file may be called `report.download-2024.pdf`. */
const TEMP_FILE = /\.download-(\d{13})-[0-9a-z]{6}$/

/** Deletes what interrupted downloads left, and tells how many files that were. */
export function cleanupOrphanDownloadTempFiles(dir = getDefaultDownloadDir()): number {
  if (!fs.existsSync(dir)) return 0
  try {
    return fs.readdirSync(dir, { withFileTypes: true }).reduce((deleted, entry) => {
      const place = path.join(dir, entry.name)
      if (TEMP_FILE.test(entry.name)) return deleted + deleteFile(place)
      return entry.isDirectory() ? deleted + cleanTaskFolder(place) : deleted
    }, 0)
  } catch (error) {
    console.warn(`[DownloadDir] ${dir} was not searched for leftovers:`, error)
    return 0
  }
}

/** A download that began in this run of the program may still be under way. */
function cleanTaskFolder(folder: string) {
  const runSince = Date.now() - process.uptime() * 1000
  return fs
    .readdirSync(folder)
    .filter((name) => Number(TEMP_FILE.exec(name)?.[1] ?? Infinity) < runSince)
    .filter((name) => trueAgeOf(name) === undefined)
    .reduce((deleted, name) => deleted + deleteFile(path.join(folder, name)), 0)
}

function deleteFile(file: string): 0 | 1 {
  try {
    fs.rmSync(file, { recursive: true })
    return 1
  } catch {
    return 0
  }
}
