import path from 'node:path'
import { thisPc } from '../pc'
import { fault } from './faults'

/** The folders that the platform names, by their names there. */
export function knownFolder(name: string, appName: string): string {
  const pc = thisPc()
  const appData = path.join(pc.profile, 'AppData/Roaming')
  const exe = path.join(pc.program, `${appName}.exe`)
  const folders: Record<string, string> = {
    home: pc.profile,
    appData,
    userData: path.join(appData, appName),
    sessionData: path.join(appData, appName),
    logs: path.join(appData, appName, 'logs'),
    temp: pc.temp,
    exe,
    module: exe,
    desktop: path.join(pc.profile, 'Desktop'),
    documents: path.join(pc.profile, 'Documents'),
    downloads: path.join(pc.profile, 'Downloads'),
    pictures: path.join(pc.profile, 'Pictures'),
  }
  const folder = folders[name]
  if (!folder || fault('missingFolders')?.includes(name)) {
    throw new Error(`Failed to get '${name}' path`)
  }
  return folder
}
