import fs from 'node:fs'
import path from 'node:path'

/** The root of the application's own files: two folders above the built program, as above this source. */
export const APPLICATION_ROOT = path.join(import.meta.dirname, '../..')

/**
 * A small settings file that ships with the application. A copy beside the installation wins, so a
 * deployment can be changed without a new build. Undefined when no copy exists or the one read is no JSON.
 */
export function readPackagedJson(name: string): unknown {
  const resources = (process as { resourcesPath?: string }).resourcesPath
  const places = resources ? [resources, APPLICATION_ROOT] : [APPLICATION_ROOT]
  const file = places.map((folder) => path.join(folder, name)).find((place) => fs.existsSync(place))
  if (!file) return undefined
  try {
    return JSON.parse(fs.readFileSync(file, 'utf8'))
  } catch {
    return undefined
  }
}
