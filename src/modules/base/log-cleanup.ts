import fs from 'node:fs'
import path from 'node:path'

const MAX_TOTAL_SIZE = 50 * 1024 * 1024
const CLEAN_TARGET_SIZE = 40 * 1024 * 1024

/** Deletes the day files that began more than the given number of days ago; gives their number. */
export function deleteExpiredDays(logsFolder: string, keepDays: number): number {
  const cutoff = new Date()
  cutoff.setDate(cutoff.getDate() - keepDays)
  const expired = fs.readdirSync(logsFolder).filter((name) => {
    const day = /^(\d{4}-\d{2}-\d{2})\.log$/.exec(name)?.[1]
    return day && Date.parse(day) < cutoff.getTime()
  })
  for (const name of expired) fs.rmSync(path.join(logsFolder, name))
  return expired.length
}

export function folderSize(folder: string): number {
  return fs.readdirSync(folder).reduce((sum, name) => sum + sizeOf(folder, name), 0)
}

/** Deletes the oldest day files of a log that has grown too big. Other files in its folder stay. */
export function cleanBySize(logsFolder: string, size: number): void {
  if (size <= MAX_TOTAL_SIZE) return
  let left = size
  const logs = fs.readdirSync(logsFolder).filter((name) => name.endsWith('.log'))
  for (const name of logs.sort()) {
    if (left <= CLEAN_TARGET_SIZE) return
    const freed = sizeOf(logsFolder, name)
    fs.rmSync(path.join(logsFolder, name))
    left -= freed
  }
}

const sizeOf = (folder: string, name: string) => fs.statSync(path.join(folder, name)).size
