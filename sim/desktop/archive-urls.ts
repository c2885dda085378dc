import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { thisPc } from '../pc'

/**
 * An installed program's pages lie inside the application archive, whose files are really those of the
 * project. The browser gets the real address, and a program that names the archive sees it again.
 */
const project = () => `${pathToFileURL(process.cwd()).href}/`
const archive = () => `${pathToFileURL(path.join(thisPc().program, 'resources/app.asar')).href}/`

let namesArchive = false

export function toBrowser(url: string): string {
  if (!url.startsWith(archive())) return url
  namesArchive = true
  return project() + url.slice(archive().length)
}

export function fromBrowser(url: string): string {
  const inProject = url.startsWith(project()) && !url.startsWith(pathToFileURL(thisPc().root).href)
  return namesArchive && inProject ? archive() + url.slice(project().length) : url
}
