import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'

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

export async function restoreUpdateBackupDataAsync(): Promise<void> {
  try {
    const root = getDataRoot()
    if (root === null) return
    for (const name of DATA_FOLDERS) await restoreFolder(path.join(root, name))
  } catch (error) {
    console.error('[Main][UpdateBackup] restore failed:', (error as Error).message)
  }
}

async function restoreFolder(live: string) {
  const backup = live + BACKUP
  if (!fs.existsSync(backup)) return
  try {
    await moveAside(live)
  } catch (error) {
    console.warn('[Main][UpdateBackup] data in use, left for the next start:', describe(error))
    return
  }
  try {
    await fs.promises.rename(backup, live)
    console.log('[Main][UpdateBackup] restored:', live)
  } catch (error) {
    console.error('[Main][UpdateBackup] not restored:', describe(error))
    await putBack(live)
    return
  }
  for (const folder of await findMovedAside(live)) await remove(folder)
}

async function moveAside(live: string) {
  if (!fs.existsSync(live)) return
  // One that could not be removed last time must not stand in the way of this restore.
  const isTaken = (await findMovedAside(live)).length > 0
  await fs.promises.rename(live, live + MOVED_ASIDE + (isTaken ? `-${Date.now()}` : ''))
}

/** The folders moved aside for this one, the latest last. */
async function findMovedAside(live: string) {
  const parent = path.dirname(live)
  const names = await fs.promises.readdir(parent)
  const matching = names.filter((name) => name.startsWith(path.basename(live) + MOVED_ASIDE))
  return matching.sort().map((name) => path.join(parent, name))
}

async function putBack(live: string) {
  try {
    const latest = (await findMovedAside(live)).at(-1)
    if (latest && !fs.existsSync(live)) await fs.promises.rename(latest, live)
  } catch (error) {
    console.error('[Main][UpdateBackup] earlier data not put back:', describe(error))
  }
}

async function remove(folder: string) {
  try {
    await fs.promises.rm(folder, { recursive: true, force: true })
  } catch (error) {
    console.warn('[Main][UpdateBackup] left behind:', describe(error))
  }
}

const describe = (error: unknown) => (error as Error).message
