import path from 'node:path'
// The platform's own `fs` shows an archive as a folder; here it is a file.
import fs from 'original-fs'

/** The installer keeps a copy of each version's archive under this name. */
const BACKUP = 'app.pack'
const TRIES = 20
const PAUSE_MS = 500

const pause = () => new Promise((resolve) => setTimeout(resolve, PAUSE_MS))

/** Waits for whoever holds the archive; false when it is gone, or held to the end. */
export async function canBeOpened(archive: string): Promise<boolean> {
  for (let tries = 1; tries <= TRIES && fs.existsSync(archive); tries++) {
    try {
      fs.closeSync(fs.openSync(archive, 'r'))
      return true
    } catch (error) {
      console.warn('[Restore] held by another program:', (error as Error).message)
    }
    await pause()
  }
  return false
}

/** Puts the newest backup in the archive's place; false when there is none, or it cannot be done. */
export async function restoreArchive(archive: string, backups: string): Promise<boolean> {
  for (let tries = 1; tries <= TRIES; tries++) {
    try {
      const backup = findNewest(backups)
      if (backup) copyWhole(backup, archive)
      return backup !== undefined
    } catch (error) {
      // Security software looks at new files, and holds them meanwhile.
      console.warn('[Restore] not restored:', (error as Error).message)
    }
    await pause()
  }
  return false
}

/** By time, not by version: the copy that was written last is the one that last worked. */
function findNewest(backups: string) {
  if (!fs.existsSync(backups)) return undefined
  const copies = fs.readdirSync(backups).flatMap((version) => {
    const folder = path.join(backups, version)
    const file = path.join(folder, BACKUP)
    return fs.existsSync(file) ? [{ file, written: fs.statSync(folder).mtimeMs }] : []
  })
  return copies.sort((one, other) => other.written - one.written)[0]?.file
}

/** Half a copy under the final name would count as the archive at the next start. */
function copyWhole(backup: string, archive: string) {
  const partial = `${archive}.partial`
  try {
    fs.copyFileSync(backup, partial)
    const copy = fs.openSync(partial, 'r+')
    try {
      fs.fsyncSync(copy)
    } finally {
      fs.closeSync(copy)
    }
    fs.renameSync(partial, archive)
  } catch (error) {
    fs.rmSync(partial, { force: true })
    throw error
  }
}
