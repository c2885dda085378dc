import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { APPLICATION_ROOT } from '../../shared/packaged-files'

/** The folder that holds the application archive; in a development run the project's root. */
export const getInstallDirectory = () =>
  app.isPackaged ? path.dirname(app.getAppPath()) : APPLICATION_ROOT

export const getArchiveResourcePath = (relativePath: string) =>
  path.join(APPLICATION_ROOT, relativePath)

/** Where a packaged file is read: a copy beside the archive replaces the one inside it. */
export function getResourcePath(relativePath: string): string {
  const beside = path.join(getInstallDirectory(), relativePath)
  const found = !app.isPackaged || fs.existsSync(beside)
  const resolved = found ? beside : getArchiveResourcePath(relativePath)
  console.log(`[Main] resource ${relativePath}: ${resolved}`)
  return resolved
}
