import fs from 'node:fs'
import path from 'node:path'

/** The root of the application's own files: two folders above the built program, as above this source. */
export const APPLICATION_ROOT = path.join(import.meta.dirname, '../..')

/**
 * A small settings file that ships with the application. A copy beside the installation wins member by
 * member, so a deployment can be changed without a new build. Undefined when no copy can be read.
 */
export function readPackagedJson(name: string): Record<string, unknown> | undefined {
  const { resourcesPath } = process as { resourcesPath?: string }
  const own = readObject(path.join(APPLICATION_ROOT, name))
  const beside = resourcesPath && readObject(path.join(resourcesPath, name))
  return own || beside ? { ...own, ...(beside || {}) } : undefined
}

function readObject(file: string): Record<string, unknown> | undefined {
  try {
    const content: unknown = JSON.parse(fs.readFileSync(file, 'utf8'))
    return content && typeof content === 'object' ? { ...content } : undefined
  } catch {
    return undefined
  }
}
