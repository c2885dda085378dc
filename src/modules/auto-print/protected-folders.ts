import fs from 'node:fs'
import os from 'node:os'
import path, { type PlatformPath } from 'node:path'
import { app } from 'electron'

/** Folders whose old files are no print files, as real paths. */
export interface ProtectedFolders {
  /** never swept, nor what contains them; a folder inside may be */
  personal: string[]
  /** programs, their data and all accounts: nothing inside is swept either */
  closed: string[]
  /** what lies in this one may be swept, wherever it is */
  temp: string | undefined
}

/** `identity` tells the checked folder from one that takes its place later. */
export type SweepCheck = { success: true; identity: string } | { success: false; reason: string }

/**
 * Whether a folder may be swept. Folders are known by what they are on the disk: the same one can also be
 * reached by a network name, a drive letter of its own or another spelling.
 */
export async function checkSweep(
  folder: string,
  { personal, closed, temp }: ProtectedFolders,
  paths: PlatformPath = path,
): Promise<SweepCheck> {
  const refuse = (reason: string) => ({ success: false as const, reason })
  const [identity = UNKNOWN, ...around] = await wayUp(folder, paths)
  if (!around.length) return refuse('it is the root of a drive or share')
  for (const kept of [...personal, ...closed, ...(temp ? [temp] : [])]) {
    if (identity && (await wayUp(kept, paths)).includes(identity))
      return refuse(`it contains ${kept}`)
  }
  const tempAt = temp ? around.indexOf(await identify(temp)) : -1
  const below = tempAt < 0 ? around : around.slice(0, tempAt)
  if ([identity, ...below].includes(UNKNOWN)) return refuse('nobody can tell what it lies in')
  for (const kept of closed) {
    if (below.includes(await identify(kept))) return refuse(`it lies in ${kept}`)
  }
  return { success: true, identity }
}

export async function identify(folder: string): Promise<string> {
  // As plain numbers, the long ones of Windows would be rounded.
  const { dev, ino } = await fs.promises.stat(folder, { bigint: true })
  // Of a drive's serial number the network tells only the last 32 bits.
  return `${BigInt.asUintN(32, dev)}:${ino}`
}

/** Stands for a folder that this account may not look at. */
const UNKNOWN = ''

/** The identities of a folder and of all that it lies in. */
async function wayUp(folder: string, paths: PlatformPath): Promise<string[]> {
  const parent = paths.dirname(folder)
  const identity = await identify(folder).catch(() => UNKNOWN)
  return parent === folder ? [identity] : [identity, ...(await wayUp(parent, paths))]
}

export async function getProtectedFolders(): Promise<ProtectedFolders> {
  const names = ['home', 'desktop', 'documents', 'downloads', 'pictures'] as const
  const { SystemRoot, ProgramData, ProgramFiles, ProgramW6432 } = process.env
  const programs = [ProgramFiles, process.env['ProgramFiles(x86)'], ProgramW6432]
  const home = knownFolder('home')
  const accounts = path.dirname(home)
  const [temp] = await realPaths([os.tmpdir()])
  return {
    personal: await realPaths(names.map(knownFolder)),
    closed: await realPaths([
      SystemRoot,
      ProgramData,
      ...programs,
      path.dirname(knownFolder('exe')),
      knownFolder('userData'),
      // A home right on a drive does not close the whole drive.
      path.dirname(accounts) === accounts ? home : accounts,
    ]),
    temp,
  }
}

/** Windows may have no such folder, for example without a user profile. */
function knownFolder(name: Parameters<typeof app.getPath>[0]) {
  try {
    return app.getPath(name)
  } catch {
    return ''
  }
}

/** Only those that exist: a link must not hide what they lie in. */
async function realPaths(folders: (string | undefined)[]): Promise<string[]> {
  const known = folders.filter((folder) => folder && path.isAbsolute(folder)) as string[]
  const found = await Promise.all(
    known.map((folder) => fs.promises.realpath(folder).catch(() => undefined)),
  )
  return found.filter((folder) => folder !== undefined)
}
