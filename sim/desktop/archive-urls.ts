import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { thisPc } from '../pc'

/**
 * An installed program's pages lie inside the application archive, whose files are really those of the
 * project. The browser gets the real address, the program sees its own.
 */
const project = () => `${pathToFileURL(process.cwd()).href}/`
const archive = () => `${pathToFileURL(path.join(thisPc().program, 'resources/app.asar')).href}/`

export function toBrowser(url: string): string {
  return url.startsWith(archive()) ? project() + url.slice(archive().length) : url
}

export function fromBrowser(url: string): string {
  const inProject = url.startsWith(project()) && !url.startsWith(pathToFileURL(thisPc().root).href)
  if (process.env.SIM_PACKAGED !== '1' || !inProject) return url
  return archive() + url.slice(project().length)
}
