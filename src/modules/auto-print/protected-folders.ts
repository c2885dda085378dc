import fs from 'node:fs'
import path, { type PlatformPath } from 'node:path'
import { app } from 'electron'

/** Folders whose old files are no print files, as real paths. */
export interface ProtectedFolders {
  /** the user's own: never swept, nor what contains them; a folder inside may be */
  personal: string[]
  /** programs and their data: nothing inside is swept either */
  closed: string[]
}

/** Tells why a folder must not be swept; undefined when it may. */
export function findSweepObstacle(
  folder: string,
  { personal, closed }: ProtectedFolders,
  paths: PlatformPath = path,
): string | undefined {
  const contains = (outer: string, inner: string) => {
    const way = paths.relative(outer.toLowerCase(), inner.toLowerCase())
    return way.split(paths.sep)[0] !== '..' && !paths.isAbsolute(way)
  }
  const { root } = paths.parse(folder)
  if (contains(folder, root)) return 'it is the root of a drive or share'
  const inside = [...personal, ...closed].find((kept) => contains(folder, kept))
  if (inside) return `it contains ${inside}`
  const around = closed.find((kept) => contains(kept, folder))
  return around && `it lies in ${around}`
}

export async function getProtectedFolders(): Promise<ProtectedFolders> {
  const names = ['home', 'desktop', 'documents', 'downloads', 'pictures'] as const
  const { SystemRoot, ProgramFiles, ProgramW6432 } = process.env
  const programs = [ProgramFiles, process.env['ProgramFiles(x86)'], ProgramW6432]
  return {
    personal: await realPaths(names.map(knownFolder)),
    closed: await realPaths([
      SystemRoot,
      ...programs,
      path.dirname(knownFolder('exe')),
      knownFolder('userData'),
    ]),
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

/** A link or another spelling must not hide a folder. */
async function realPaths(folders: (string | undefined)[]) {
  const known = folders.filter((folder) => folder && path.isAbsolute(folder)) as string[]
  return Promise.all(known.map((folder) => fs.promises.realpath(folder).catch(() => folder)))
}
