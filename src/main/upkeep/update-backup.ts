import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { app } from 'electron'
import { whileHeldSync } from '../../shared/state-file'

/**
 * The installer moves the per-user data aside during an update and back afterwards. When it did not
 * come to the second step, the program does it here, before it would start as a new terminal.
 */
const DATA_FOLDERS = [
  'olvane-tavrik',
  '澜舟印坊',
  'self-service-print-system',
  'self-service-printing',
]
const BACKUP = '.update-backup'
const MOVED_ASIDE = '.update-tmp'
const ORDER_FILES = ['print-queue.json', 'print-records.json']

/**
 * Windows moves no folder in which anybody has a file open, and right after an installation scanners look
 * at every file. Without its data the program would start as a new terminal, so it waits up to 10 s.
 */
const PATIENCE = Array<number>(40).fill(250)

/** Where Windows keeps the per-user data of all programs; null on other systems. */
function getDataRoot() {
  if (process.platform !== 'win32') return null
  const root = process.env.APPDATA || path.join(os.homedir(), 'AppData', 'Roaming')
  return fs.existsSync(root) ? root : null
}

export function hasUpdateBackupData(): boolean {
  try {
    const root = getDataRoot()
    return (
      root !== null && DATA_FOLDERS.some((name) => fs.existsSync(path.join(root, name + BACKUP)))
    )
  } catch {
    return false
  }
}

/**
 * Moves the data back, without removing what stood in its place. Done before the platform has opened
 * a file in the data folder: from then on Windows no longer lets the folder be moved.
 */
export const putBackUpdateData = () => putBack(PATIENCE)

function putBack(pauses: number[]) {
  try {
    const root = getDataRoot()
    if (root === null) return
    for (const name of DATA_FOLDERS) putBackFolder(path.join(root, name), pauses)
  } catch (error) {
    console.error('[Main][UpdateBackup] restore failed:', describe(error))
  }
}

/**
 * Tries once more what could not be moved before, and removes what was moved aside. Folders with orders are
 * left to the task store, which takes them over when it starts.
 */
export async function restoreUpdateBackupDataAsync(): Promise<void> {
  putBack([])
  try {
    const root = getDataRoot()
    if (root === null) return
    for (const name of DATA_FOLDERS) {
      const live = path.join(root, name)
      if (fs.existsSync(live + BACKUP)) continue
      const folders = findMovedAside(live)
      for (const folder of isOwn(live) ? folders.filter((each) => !holdsOrders(each)) : folders) {
        await removeAside(folder)
      }
    }
  } catch (error) {
    console.warn('[Main][UpdateBackup] left behind:', describe(error))
  }
}

function putBackFolder(live: string, pauses: number[]) {
  const backup = live + BACKUP
  if (!fs.existsSync(backup)) return
  try {
    whileHeldSync(pauses, () => moveAside(live))
  } catch (error) {
    console.warn('[Main][UpdateBackup] data in use, left for the next start:', describe(error))
    return
  }
  try {
    whileHeldSync(pauses, () => fs.renameSync(backup, live))
    console.log('[Main][UpdateBackup] restored:', live)
  } catch (error) {
    console.error('[Main][UpdateBackup] not restored:', describe(error))
    bringBack(live, pauses)
  }
}

function moveAside(live: string) {
  if (!fs.existsSync(live)) return
  // One that could not be removed last time must not stand in the way of this restore.
  const isTaken = findMovedAside(live).length > 0
  fs.renameSync(live, live + MOVED_ASIDE + (isTaken ? `-${Date.now()}` : ''))
}

/** The folders moved aside for this one, the latest last. */
function findMovedAside(live: string) {
  const parent = path.dirname(live)
  const names = fs.readdirSync(parent)
  const matching = names.filter((name) => name.startsWith(path.basename(live) + MOVED_ASIDE))
  return matching.sort().map((name) => path.join(parent, name))
}

function bringBack(live: string, pauses: number[]) {
  try {
    const latest = findMovedAside(live).at(-1)
    if (latest && !fs.existsSync(live)) whileHeldSync(pauses, () => fs.renameSync(latest, live))
  } catch (error) {
    console.error('[Main][UpdateBackup] earlier data not put back:', describe(error))
  }
}

/**
 * Data folders with orders that stood in the place of the program's own: while something held that one, the
 * terminal may have worked with another for days.
 */
export function findOrdersAside(): string[] {
  try {
    if (getDataRoot() === null) return []
    return findMovedAside(app.getPath('userData')).filter(holdsOrders)
  } catch (error) {
    console.warn('[Main][UpdateBackup] not looked for orders:', describe(error))
    return []
  }
}

/** Folders of earlier names hold orders of years ago. */
const isOwn = (live: string) => path.basename(live) === path.basename(app.getPath('userData'))

const holdsOrders = (folder: string) =>
  ORDER_FILES.some((name) => fs.existsSync(path.join(folder, name)))

/** Its orders go first: the folder may stay for several starts, and would bring them back at each. */
export async function removeAside(folder: string) {
  // Right after an installation scanners look at every file.
  const options = { recursive: true, force: true, maxRetries: 10 }
  try {
    for (const name of ORDER_FILES) await fs.promises.rm(path.join(folder, name), options)
    await fs.promises.rm(folder, options)
  } catch (error) {
    console.warn('[Main][UpdateBackup] left behind:', describe(error))
  }
}

const describe = (error: unknown) => (error as Error).message
